// Calls between the host's display driver and this firmware, in both directions, and their answers. While a thread
// waits for an answer, it serves nested calls of the other side on the same stream.
#include <algorithm>
#include <cstring>

#include "display/library/four_cc_text.h"
#include "display/library/log.h"
#include "display/link/power.h"
#include "display/link/stream.h"
#include "kernel/memory/page.h"

bool link_calls_allowed = false, link_driver_lost = false, link_suspended = false, link_resumed = false;
const void* link_lost_event = nullptr;

namespace {
using link_region::kBufferSize;

// Reserves space for a call in the stream's buffer, behind the calls that this call is nested in.
class BufferReservation {
 public:
  BufferReservation(LinkStream& stream, u32 size)
      : offset(stream.top), stream_(stream), size_(static_cast<u32>(round_up(size, link.call_alignment))) {
    if (offset + size_ > kBufferSize)
      KSQ_abort("ap_link: link_shared_alloc: shared buffer overflow [%u]", size_);
    stream.top += size_;
  }
  ~BufferReservation() { stream_.top -= size_; }
  BufferReservation(const BufferReservation&) = delete;

  const u32 offset;

 private:
  LinkStream& stream_;
  const u32 size_;
};

void check_range(u32 offset, u32 size) {
  if (offset + size <= kBufferSize) return;
  log_error("ap_link: shared_to_ptr_memcpy: shared buffer underflow [%u]\n", size);
  KSQ_abort("ap_link: rpc_callee_gated: shared_to_ptr_memcpy failed with 0x%x", kLinkFull);
}

LinkCallHeader read_header(const LinkStream& stream, LinkMessage request) {
  const u32 offset = request.offset, length = request.length;
  if (length > kBufferSize)
    KSQ_abort("ap_link: rpc_callee_gated: payload too big: %u > %u", length, kBufferSize);
  if (request.phase == kLinkReply)  // a reply was received, but no call waits for one
    KSQ_abort("ap_link: rpc_callee_gated: message is not ok: 0x%llx",
              static_cast<unsigned long long>(request.word));
  LinkCallHeader header;
  if (length < sizeof header)
    KSQ_abort("ap_link: rpc_callee_gated: payload size too small: %u < %zu", length, sizeof header);
  check_range(offset, sizeof header);
  const MappedLinkMemory range(stream.peer_buffer_offset() + offset, sizeof header, 0);
  std::memcpy(&header, link.region + stream.peer_buffer_offset() + offset, sizeof header);
  const u64 sum = sizeof header + u64{header.input_length} + header.output_length;
  if (sum != length)
    KSQ_abort("ap_link: rpc_callee_gated: payload size mismatch: %u != %zu", length, std::size_t{sum});
  check_range(offset, length);
  return header;
}

void rpc_callee_gated(const LinkStream& stream, LinkMessage request) {
  const LinkCallHeader header = read_header(stream, request);
  const LinkCallHandler answer = link_rpc_lookup(header.selector);
  if (!answer)
    KSQ_abort("ap_link: rpc_callee_gated: link_rpc_lookup callback not found: '%.4s'",
              FourCcText(header.selector).text);
  const u32 input = stream.peer_buffer_offset() + request.offset + sizeof header;
  const MappedLinkMemory range(input, header.input_length, header.output_length);
  u8* const record = link.region + input;
  if (!answer({record, header.input_length}, {record + header.input_length, header.output_length}))
    KSQ_abort("ap_link: callback failed with: 0x%x", kLinkBadArgument);
}

LinkResult reply(const LinkStream& stream, LinkMessage request) {
  request.phase = kLinkReply;
  request.status = 0;
  return link_send_message(stream, request);
}

LinkStream* find_stream_of_current_thread() {
  const _ksq_thread* const caller = _ksq_thread_get_current_thread_pointer();
  for (auto& side : link.streams)
    for (LinkStream& stream : side)
      if (stream.in_use && stream.owner == caller) return &stream;
  return nullptr;
}

// Returns null if the host's driver is lost.
LinkStream* link_stream_alloc() {
  return link.workloop.runAction([]() -> LinkStream* {
    for (;;) {
      for (LinkStream& stream : link.streams[kLocalSide]) {
        if (stream.in_use || stream.is_closed) continue;
        stream.in_use = true;
        stream.owner = _ksq_thread_get_current_thread_pointer();
        return &stream;
      }
      link.workloop.commandSleep(&link.stream_freed);
      if (link_driver_lost) return nullptr;
    }
  });
}

void link_stream_free(LinkStream& stream) {
  link.workloop.runAction([&] {
    stream.owner = nullptr;
    stream.in_use = false;
    UPWorkloop::commandWakeup(&link.stream_freed);
  });
}

LinkResult rpc_caller_gated(LinkStream& stream, bool opens, u32 selector, std::span<const u8> input,
                            std::span<u8> output) {
  const LinkCallHeader header{selector, static_cast<u32>(input.size()), static_cast<u32>(output.size())};
  const std::size_t total = sizeof header + input.size() + output.size();
  if (total > kBufferSize) {
    log_error("ap_link: rpc_caller_gated: payload too big: %zu bytes\n", total);
    return kLinkBadArgument;
  }
  const BufferReservation place(stream, static_cast<u32>(total));
  const u32 start = stream.local_buffer_offset() + place.offset;
  u8* const record = link.region + start + sizeof header;
  {
    const MappedLinkMemory range(start, 0, sizeof header + header.input_length);
    std::memcpy(link.region + start, &header, sizeof header);
    std::copy_n(input.begin(), input.size(), record);
  }
  LinkMessage request;
  request.type = kLinkCall;
  request.opens = opens;
  request.offset = place.offset;
  request.length = total;
  const auto refused = [](LinkResult result, const char* step) {
    log_error("ap_link: rpc_caller_gated: %s failed with 0x%x\n", step, result);
    return result;
  };
  if (const LinkResult result = link_send_message(stream, request); result != kLinkOk)
    return refused(result, "link_send_message");
  for (;;) {
    stream.workloop.commandSleep(&stream);
    if (link_driver_lost) return kLinkError;
    const LinkMessage message = stream.last;
    if (message.phase == kLinkReply) break;
    rpc_callee_gated(stream, message);
    if (const LinkResult result = reply(stream, message); result != kLinkOk)
      return refused(result, "link_cond_wait_priv");
  }
  if (const u32 status = stream.last.status)
    KSQ_abort("ap_link: rpc_caller_gated: callee link failure: 0x%x", status);
  const MappedLinkMemory range(start + sizeof header + header.input_length, header.output_length, 0);
  std::copy_n(record + input.size(), output.size(), output.begin());
  return kLinkOk;
}
}  // namespace

void LinkStream::claim_for_request(LinkMessage request) {
  in_use = true;
  last.word = request.word;
  opened.trigger();
}

// The stream is released before the reply is sent, because the host may use it again immediately.
void LinkStream::link_callee_thread() {
  const LinkMessage request = last;
  link_handle_host_call();
  owner = _ksq_thread_get_current_thread_pointer();
  rpc_callee_gated(*this, request);
  link_stream_free(*this);
  if (const LinkResult result = reply(*this, request); result != kLinkOk)
    KSQ_abort("ap_link: link_cond_signal failed with 0x%x", result);
}

bool link_is_serving_nested_call() {
  const LinkStream* const stream = find_stream_of_current_thread();
  return stream && stream->top;
}

LinkResult link_rpc_call(u32 selector, std::span<const u8> input, std::span<u8> output) {
  LinkStream* const current = find_stream_of_current_thread();
  if (!link_calls_allowed) {
    if (!current && !link_driver_lost) KSQ_abort("NO LINK CALLS ALLOWED -- id %x\n", selector);
    // This thread serves a call of the host, whose driver can't serve calls itself yet, or the driver is lost.
    return kLinkError;
  }
  LinkStream* const stream = current ? current : link_stream_alloc();
  if (!stream) return kLinkError;
  const LinkResult result = stream->workloop.runAction(
      [&] { return rpc_caller_gated(*stream, !current, selector, input, output); });
  if (!current) link_stream_free(*stream);
  return result;
}

// Repeats all steps until the calls have ended, because a thread may be about to sleep, and a driver that was just
// starting may allow calls again.
void link_end_calls() {
  constexpr u32 kPause = 1000;  // in microseconds
  const auto is_in_use = [](auto& side) { return std::ranges::any_of(side, &LinkStream::in_use); };
  for (;;) {
    link_driver_lost = true;
    link_calls_allowed = false;
    UPWorkloop::commandWakeup(&link.stream_freed);
    UPWorkloop::commandWakeup(link_lost_event);
    for (auto& side : link.streams)
      for (const LinkStream& stream : side) UPWorkloop::commandWakeup(&stream);
    if (std::ranges::none_of(link.streams, is_in_use)) return;
    static_cast<void>(
        link.workloop.commandSleep(&link.stream_freed, _ksq_timebase_now() + _ksq_timer_us_to_ticks(kPause)));
  }
}
