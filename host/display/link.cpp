#include "host/display/link.h"

#include "host/text.h"

namespace host {
namespace {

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

}  // namespace

DisplayLink::DisplayLink(Session& session) : session_(session) {
  for (const u32 side : {kHostSide, kFirmwareSide})
    for (u32 i = 0; i < link_region::kStreams; ++i) streams_[side][i] = {side, i};
  session.languages[kDisplayLinkEndpoint] = {"gxv-link", describe_message};
}

void DisplayLink::open() {
  Endpoint& endpoint = session_.mailbox[kDisplayLinkEndpoint];
  session_.next(kDisplayLinkEndpoint);
  region_ = session_.memory.allocate(link_region::kSize);
  LinkMessage reply;
  reply.type = kLinkInit;
  reply.phase = kLinkReply;
  reply.value = region_.address;
  endpoint.on_message([this](u64 word) { receive(LinkMessage{word}); });
  endpoint.send(reply.word);
  if (!session_.run_until([this] { return alignment_ != 0; }))
    throw std::runtime_error("the display firmware does not open its link");
}

std::span<u8> DisplayLink::buffer(u32 side, const Stream& stream) const {
  const auto bytes =
      region_.bytes.subspan(link_region::buffer(side, stream.opener, stream.index), link_region::kBufferSize);
  return {reinterpret_cast<u8*>(bytes.data()), bytes.size()};
}

DisplayLink::Stream& DisplayLink::stream_to_use() {
  if (!serving_.empty()) return *serving_.back();
  for (Stream& stream : streams_[kHostSide])
    if (stream.depth == 0) return stream;
  throw std::runtime_error("every stream of the display link is in use");
}

void DisplayLink::transmit(u32 selector, std::span<const u8> input, std::span<u8> output) {
  Stream& stream = stream_to_use();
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
  session_.mailbox[kDisplayLinkEndpoint].send(request.word);
  constexpr soc::Time kPatience = 5 * soc::kSecond;  // more than the firmware has with its own hardware
  const bool is_answered = session_.run_until([&] { return stream.replies > 0; }, kPatience);
  stream.replies = 0;
  --stream.depth;
  stream.top = offset;
  if (!is_answered)
    throw std::runtime_error("the display firmware does not answer " + characters(selector, 4));
  std::ranges::copy(place.last(output.size()), output.begin());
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
    serve(stream, message);
}

void DisplayLink::serve(Stream& stream, LinkMessage message) {
  const std::span<u8> place = buffer(kFirmwareSide, stream).subspan(message.offset, message.length);
  LinkCallHeader header;
  std::memcpy(&header, place.data(), sizeof header);
  const auto answer = answers_.find(header.selector);
  serving_.push_back(&stream);
  ++stream.depth;
  if (answer == answers_.end() ||
      !answer->second(place.subspan(sizeof header, header.input_length), place.last(header.output_length)))
    throw std::runtime_error("the host has no answer to " + characters(header.selector, 4));
  --stream.depth;
  serving_.pop_back();
  message.phase = kLinkReply;
  message.status = 0;
  session_.mailbox[kDisplayLinkEndpoint].send(message.word);
}

}  // namespace host
