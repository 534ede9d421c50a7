#include "host/display/link.h"

#include <utility>

#include "display/protocol/driver_calls.h"
#include "display/protocol/host_calls.h"
#include "host/text.h"

namespace host {
namespace {

// Returns the name of the operation for a call. Calls that always return the same value have no operation.
const char* call_name(u32 selector) {
  switch (selector) {
#define HOST_CALL(selector, target, operation, ...) \
  case selector:                                    \
    return #operation;
#define GATED_CALL HOST_CALL
#define GET_CALL HOST_CALL
#define SET_CALL HOST_CALL
#define OVERLOADED_CALL HOST_CALL
#define ALIAS_CALL(selector, operation) HOST_CALL(selector, , operation, )
#define FIXED_RESULT_CALL(...)
#define DRIVER_CALL(selector, operation, ...) HOST_CALL(selector, , operation, )
#include "display/protocol/driver_calls.inc"
#include "display/protocol/host_calls.inc"
    default: return "";
  }
}

std::string describe_message(bool, u64 word) {
  const LinkMessage message{word};
  const u32 stream = message.stream, length = message.length;
  const char* const side = message.opener == kHostSide ? "host" : "firmware";
  switch (message.type) {
    case kLinkInit: return message.phase == kLinkReply ? "the link's memory" : "open the link";
    case kLinkInitReady: return "ready";
    default:
      return message.phase == kLinkReply
                 ? print("answer on the %s's stream %u", side, stream)
                 : print("call on the %s's stream %u, %u bytes", side, stream, length);
  }
}

std::string to_text(const Rectangle& part) {
  return print("%ux%u%+d%+d", part.width, part.height, part.x, part.y);
}

std::string describe_swap(const GXVSwap& swap) {
  std::string text = print("swap %u", swap.swap_id);
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!(swap.enabled >> i & 1)) continue;
    text += print(", layer %u: ", i);
    text += swap.surface_ids[i] ? print("surface %u, ", swap.surface_ids[i]) + to_text(swap.source[i]) +
                                      " to " + to_text(swap.destination[i])
                                : "nothing";
  }
  return text;
}

std::string describe_input(u32 selector, std::span<const u8> input) {
  constexpr auto submit = host_calls::swap_submit_pyx;
  std::string text = hex_bytes(std::as_bytes(input));
  if (selector != submit.selector) return text;
  std::array<u8, submit.kOutputSize> unused;
  submit.serve(input, unused, [&](const GXVSwap* swap, const auto&...) {
    if (swap) text = describe_swap(*swap);
    return CallStatus();
  });
  return text;
}

}  // namespace

// Reports a call and its answer to the observer when the call has ended. If the image stops during the call, there is
// no answer.
void DisplayLink::report_call(bool from_host, u32 selector, std::span<const u8> input,
                              std::optional<std::span<const u8>> output) const {
  if (!session_.on_statement) return;
  session_.on_statement({session_.chip.core.now(), from_host, "call " + unpack_characters(selector, 4),
                         print("%s(%s)%s", call_name(selector), describe_input(selector, input).c_str(),
                               output ? (" =" + hex_bytes(std::as_bytes(*output))).c_str() : ", no answer")});
}

DisplayLink::DisplayLink(Session& session) : session_(session) {
  for (const u32 side : {kHostSide, kFirmwareSide})
    for (u32 i = 0; i < link_region::kStreamCount; ++i) streams_[side][i] = {side, i};
  session.protocols[kDisplayLinkEndpointId] = {"gxv-link", describe_message, true};
}

void DisplayLink::open() {
  Endpoint& endpoint = session_.mailbox[kDisplayLinkEndpointId];
  session_.next(kDisplayLinkEndpointId);
  region_ = session_.memory.allocate(link_region::kSize);
  LinkMessage reply;
  reply.type = kLinkInit;
  reply.phase = kLinkReply;
  reply.value = region_.address;
  endpoint.on_message([this](u64 word) { receive(LinkMessage{word}); });
  endpoint.send(reply.word);
  if (!session_.run_until([this] { return alignment_ != 0; }))
    throw std::runtime_error("the display firmware does not open its link within a second");
}

void DisplayLink::reset_connection() {
  Endpoint& endpoint = session_.mailbox[kDisplayLinkEndpointId];
  endpoint.on_message({});
  while (endpoint.receive()) {
  }
  if (!region_.bytes.empty()) session_.memory.release(std::exchange(region_, {}));
  alignment_ = 0;
  discard_calls();
}

void DisplayLink::discard_calls() {
  serving_.clear();
  for (auto& streams : streams_)
    for (Stream& stream : streams) stream = {stream.opener, stream.index};
}

void DisplayLink::stop_answering() {
  discard_calls();
  session_.mailbox[kDisplayLinkEndpointId].on_message([](u64) {});
  session_.mailbox.enable_reading(true);  // the crash may have interrupted the host while it read messages
}

void DisplayLink::reopen() {
  Endpoint& endpoint = session_.mailbox[kDisplayLinkEndpointId];
  // Returns the value of the answer, and ignores all other messages until then.
  const auto request = [&](LinkMessageType type, LinkPhase phase_of_answer) {
    std::optional<u64> value;
    endpoint.on_message([&](u64 word) {
      if (const LinkMessage answer{word}; answer.type == type && answer.phase == phase_of_answer)
        value = answer.value;
    });
    LinkMessage message;
    message.type = type;
    endpoint.send(message.word);
    if (!session_.run_until([&] { return value.has_value(); }, 5 * soc::kSecond))
      throw std::runtime_error("the display firmware does not open its link again within 5 seconds");
    return *value;
  };
  if (request(kLinkInit, kLinkReply) != region_.address)
    throw std::runtime_error("the display firmware uses another region than that of the previous driver");
  alignment_ = static_cast<u32>(request(kLinkInitReady, kLinkRequest));
  endpoint.on_message([this](u64 word) { receive(LinkMessage{word}); });
}

std::span<u8> DisplayLink::buffer(u32 side, const Stream& stream) const {
  const auto bytes =
      region_.bytes.subspan(link_region::buffer(side, stream.opener, stream.index), link_region::kBufferSize);
  return {reinterpret_cast<u8*>(bytes.data()), bytes.size()};
}

DisplayLink::Stream& DisplayLink::find_stream_for_call() {
  if (!serving_.empty()) return *serving_.back();
  for (Stream& stream : streams_[kHostSide])
    if (stream.depth == 0) return stream;
  throw std::runtime_error("calls to the display are nested too deeply: all streams of its link are in use");
}

void DisplayLink::send_call(u32 selector, std::span<const u8> input, std::span<u8> output) {
  Stream& stream = find_stream_for_call();
  const LinkCallHeader header{selector, static_cast<u32>(input.size()), static_cast<u32>(output.size())};
  const u32 length = static_cast<u32>(sizeof header + input.size() + output.size());
  const u32 offset = stream.top;
  const std::span<u8> place = buffer(kHostSide, stream).subspan(offset, length);
  std::memcpy(place.data(), &header, sizeof header);
  std::ranges::copy(input, place.data() + sizeof header);

  LinkMessage request;
  request.type = kLinkCall;
  request.opener = stream.opener;
  request.opens = stream.depth == 0;
  request.stream = stream.index;
  request.offset = offset;
  request.length = length;
  stream.top += (length + alignment_ - 1) / alignment_ * alignment_;
  ++stream.depth;
  session_.mailbox[kDisplayLinkEndpointId].send(request.word);
  // This limit is longer than the firmware's own time limits for its hardware, so a call only times out if the firmware
  // hangs.
  constexpr soc::Time kTimeout = 5 * soc::kSecond;
  bool is_answered = false;
  const std::span<const u8> answer = place.last(output.size());
  const auto end = [&] {
    stream.replies = 0;
    --stream.depth;
    stream.top = offset;
    report_call(true, selector, input, is_answered ? std::optional(answer) : std::nullopt);
  };
  try {
    is_answered = session_.run_until([&] { return stream.replies > 0; }, kTimeout);
  } catch (...) {
    end();
    throw;
  }
  end();
  if (!is_answered)
    throw std::runtime_error("the display firmware does not answer call " + unpack_characters(selector, 4) +
                             " within " + seconds(kTimeout) + " s");
  std::ranges::copy(answer, output.begin());
}

void DisplayLink::receive(LinkMessage message) {
  if (message.type == kLinkInitReady) {
    alignment_ = static_cast<u32>(message.value);
    return;
  }
  Stream& stream = streams_[message.opener][message.stream];
  if (message.phase == kLinkReply)
    ++stream.replies;
  else
    handle_call(stream, message);
}

void DisplayLink::handle_call(Stream& stream, LinkMessage message) {
  const std::span<u8> place = buffer(kFirmwareSide, stream).subspan(message.offset, message.length);
  LinkCallHeader header;
  std::memcpy(&header, place.data(), sizeof header);
  const auto answer = answers_.find(header.selector);
  serving_.push_back(&stream);
  ++stream.depth;
  if (before_answer) before_answer();
  if (answer == answers_.end() ||
      !answer->second(place.subspan(sizeof header, header.input_length), place.last(header.output_length)))
    throw std::runtime_error("the simulated host does not implement the display's call " +
                             unpack_characters(header.selector, 4) + ", or its arguments have a wrong size");
  report_call(false, header.selector, place.subspan(sizeof header, header.input_length),
              place.last(header.output_length));
  --stream.depth;
  serving_.pop_back();
  message.phase = kLinkReply;
  message.status = 0;
  session_.mailbox[kDisplayLinkEndpointId].send(message.word);
}

}  // namespace host
