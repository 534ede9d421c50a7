// Starts the link to the host's display driver and passes each message to the thread that handles it.
#include <algorithm>
#include <cstring>

#include "display/library/log.h"
#include "display/link/stream.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"

LinkState link;

namespace {
constexpr u32 kLinkPriority = 16, kLinkInitArgument = 0x57;
constexpr u64 kLinkStackSize = 4096, kCallerStackSize = 512, kCalleeStackSize = 16384;

GXV::UPInterruptEventSource messages;

LinkResult send(LinkMessage message) {
  const KSQ_status status = KSQ_mbi_endpoint_send_msg(kDisplayLinkEndpointId, message.word, KSQ_WAIT_FOREVER);
  return status == KSQ_ST_OK ? kLinkOk : kLinkError;
}

LinkResult send(LinkMessageType type, LinkPhase phase, u64 value) {
  LinkMessage message;
  message.type = type;
  message.phase = phase;
  message.opener = kLocalSide;
  message.value = value;
  return send(message);
}

void check_send_result(LinkResult result, const char* step) {
  if (result == kLinkOk) return;
  log_error("ap_link: %s failed with 0x%x\n", step, result);
  KSQ_abort("ap_link: link_message_handler failed with 0x%x", result);
}
void link_init_callback() {
  check_send_result(send(kLinkInit, kLinkReply, link.region_address), "link_init_callback");
}
void link_init_ready_callback() {
  check_send_result(send(kLinkInitReady, kLinkRequest, _ksq_cache_largest_line_size()),
                    "link_init_ready_callback");
}

void map_region(u64 address) {
  void* memory;
  const KSQ_status status =
      KSQ_mc_register_remote(address, link_region::kSize, &memory, &link.region_cookie, KSQ_MC_CACHED);
  if (status != KSQ_ST_OK) {
    log_error("ap_link: shared memory at 0x%llx refused: 0x%x", static_cast<unsigned long long>(address),
              status);
    return;
  }
  log_error("shared memory dva: 0x%llx 0x%llx\n", static_cast<unsigned long long>(address),
            static_cast<unsigned long long>(reinterpret_cast<u64>(memory)));
  link_region::Header header;
  {
    const MappedLinkMemory range(0, sizeof header, 0);
    std::memcpy(&header, memory, sizeof header);
  }
  if (header.heap_size)
    if (const KSQ_status added = _ksq_heap_add_physical_pool(header.heap_address, header.heap_size);
        added != KSQ_ST_OK)
      KSQ_abort("ap_link: KSQ_heap_add_pool returned 0x%x", added);
  link.call_alignment = std::max(header.alignment, static_cast<u32>(_ksq_cache_largest_line_size()));
  link.region_address = address;
  link.workloop.runAction([&] { link.region = static_cast<u8*>(memory); });
  const u32 heap = static_cast<u32>(KSQ_heap_size());
  log_error("ap_link: GXV: PYX heap size: 0x%x [Ignix:0x%x] [LinkService:0x%x]\n\n", heap,
            heap - header.heap_size, header.heap_size);
  link_init_ready_callback();
}

// Set if the host has restarted with another shared region. The firmware's heap and other data are in the previous
// region and can't be released, so this coprocessor must be restarted as well.
bool is_refused = false;
void check_region(u64 address) {
  is_refused = address != link.region_address;
  if (is_refused)
    log_error("ap_link: shared memory at 0x%llx refused: that at 0x%llx is in use",
              static_cast<unsigned long long>(address), static_cast<unsigned long long>(link.region_address));
}

using CacheOperation = KSQ_status (*)(KSQ_mc_cookie region, u64 offset, u64 length);
// The range is extended to whole cache lines, whose size is a power of two.
void apply_to_cache_lines(CacheOperation operation, u32 offset, u32 length) {
  const u32 place_in_line = static_cast<u32>(_ksq_cache_largest_line_size()) - 1;
  const u32 start = offset & ~place_in_line, end = (offset + length + place_in_line) & ~place_in_line;
  KSQ_require(operation(link.region_cookie, start, end - start));
}
void link_shared_assume(u32 offset, u32 length) {
  apply_to_cache_lines(KSQ_mc_assume_subrange, offset, length);
}
void link_shared_release(u32 offset, u32 length) {
  apply_to_cache_lines(KSQ_mc_release_subrange, offset, length);
}

LinkStream& link_stream_lookup(LinkMessage message) {
  const u32 index = message.stream;
  if (index >= link_region::kStreamCount) KSQ_abort("ap_link: stream id overflow: %u", index);
  return link.streams[message.opener][index];
}

void link_stream_signal(LinkStream& stream, LinkMessage message) {
  stream.workloop.runAction([&] {
    stream.last.word = message.word;
    UPWorkloop::commandWakeup(&stream);
  });
}

// Replies and nested calls are passed to the thread that waits on the stream.
void deliver_message(LinkMessage message) {
  LinkStream& stream = link_stream_lookup(message);
  if (stream.in_use) {
    link_stream_signal(stream, message);
  } else {
    if (message.phase == kLinkReply || message.opener == kLocalSide)
      KSQ_abort("ap_link: cannot find stream for message");
    stream.claim_for_request(message);
  }
}

void link_handle_message(LinkMessage message) {
  if (message.phase > kLinkReply) KSQ_abort("ap_link: unsupported message seq [%u]", u32(message.phase));
  switch (message.type) {
    case kLinkInit:
      if (message.phase == kLinkRequest) {
        if (link_calls_allowed || link_driver_lost) link_end_calls();
        link_init_callback();
      } else if (!link.region)
        map_region(message.value);
      else
        check_region(message.value);
      break;
    case kLinkInitReady:
      if (!is_refused) link_init_ready_callback();
      break;
    case kLinkCall: deliver_message(message); break;
    default: KSQ_abort("ap_link: unsupported message type [%u]", u32(message.type));
  }
}

// Runs in interrupt context. A call that opens a stream goes directly to the thread of this stream.
bool link_msg_int_handler(void*, u64 word) {
  const LinkMessage message{word};
  if (message.type != kLinkCall || message.phase != kLinkRequest || !message.opens) {
    messages.trigger();
    return false;
  }
  if (message.opener == kLocalSide)
    KSQ_abort("ap_link: link_msg_int_handler failed with 0x%llx", static_cast<unsigned long long>(word));
  LinkStream& stream = link_stream_lookup(message);
  if (stream.in_use) KSQ_abort("ap_link: link_msg_int_handler stream:%u not free", stream.index);
  stream.claim_for_request(message);
  return true;
}

void start_stream(u32 opener, u32 index, const char* name) {
  LinkStream& stream = link.streams[opener][index];
  stream.index = index;
  stream.opener = opener;
  stream.workloop.init(name, opener == kLocalSide ? kCallerStackSize : kCalleeStackSize, kLinkPriority);
  if (opener != kLocalSide) stream.opened.init<&LinkStream::link_callee_thread>(stream, stream.workloop);
}
}  // namespace

void LinkState::link_message_handler() {
  LinkMessage message;
  while (KSQ_mbi_endpoint_receive_msg(kDisplayLinkEndpointId, &message.word, 0) == KSQ_ST_OK)
    link_handle_message(message);
}

MappedLinkMemory::MappedLinkMemory(u32 offset, u32 read, u32 written)
    : start_(offset + read), written_(written) {
  link_shared_assume(offset, read + written);
}
MappedLinkMemory::~MappedLinkMemory() {
  if (written_) link_shared_release(start_, written_);
}

void link_share_state(const link_region::State& state) {
  if (!link.region) return;
  const MappedLinkMemory range(link_region::kState, 0, sizeof state);
  std::memcpy(link.region + link_region::kState, &state, sizeof state);
}

LinkResult link_send_message(const LinkStream& stream, LinkMessage message) {
  message.opener = stream.opener;
  message.stream = stream.index;
  return send(message);
}

bool link_start() {
  if (KSQ_mbi_endpoint_attach(kDisplayLinkEndpointId, link_msg_int_handler, nullptr) != KSQ_ST_OK)
    return false;
  constexpr const char* kNames[][link_region::kStreamCount] = {
      {"gxv_ap_callee_0", "gxv_ap_callee_1", "gxv_ap_callee_2", "gxv_ap_callee_3"},
      {"gxv_ap_caller_0", "gxv_ap_caller_1", "gxv_ap_caller_2", "gxv_ap_caller_3"}};
  link.workloop.init("gxv_ap_link", kLinkStackSize, kLinkPriority);
  messages.init<&LinkState::link_message_handler>(link, link.workloop);
  for (const u32 opener : {kFirmwareSide, kHostSide})
    for (u32 i = 0; i < link_region::kStreamCount; ++i) start_stream(opener, i, kNames[opener][i]);
  if (const LinkResult result = send(kLinkInit, kLinkRequest, kLinkInitArgument); result != kLinkOk)
    log_error("ap_link: init failed with 0x%x\n", result);
  return true;
}
