#include "sense/platform/dock/tl_scm.h"

#include <algorithm>
#include <atomic>

#include "common/io_status.h"
#include "kernel/core/context.h"
#include "kernel/crash.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "sense/platform/devices.h"
#include "sense/platform/dock/host_ring.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/state_report.h"
#include "sense/platform/timebase.h"

tl_scm_errors tl_scm_link_errors;
extern PacketRing tl_scm_bulk_ring [[gnu::weak]];

namespace {
constexpr u32 kMaxEndpoints = 10;

alignas(u32) u8 urgent_space[16384], interrupt_space[4096], bulk_space[34816];
constinit PacketRing urgent_packets(urgent_space), interrupt_packets(interrupt_space);
constexpr PacketRing& bulk = tl_scm_bulk_ring;
_ksq_lock writing;  // protects writing to `urgent_packets` and `bulk`
_ksq_semaphore to_send;
// Set with each reply, and cleared before the packets in `urgent_packets` are sent. Urgent reports do not set it: they
// can arrive so often that hardly any bulk reports would be sent.
std::atomic<bool> reply_waits;
std::atomic<u32> host_wakes;
bool notifies_always;

// Records the end of each transfer from a ring, for debugging.
[[gnu::used]] struct {
  struct {
    HostRingIndices host_ring;
    u64 time, last_notice;  // in microseconds
  } records[20];
  u32 next;
} tl_scm_xfer_log;
u64 last_notice;

void log_transfer() {
  tl_scm_xfer_log.records[tl_scm_xfer_log.next] = {tl_scm_host_ring_indices(), microseconds_now(),
                                                   last_notice};
  tl_scm_xfer_log.next = (tl_scm_xfer_log.next + 1) % std::size(tl_scm_xfer_log.records);
}

tl_scm_endpoint endpoints[kMaxEndpoints];
u32 endpoint_count;
tl_scm_stats stats;

// Bytes in `urgent_packets` that reports leave free for replies. The firmware reads no request until there is room for
// the reply to the last one, so without free bytes, a host could never replace a full ring that it has stopped reading.
constexpr u32 kReservedForReplies = 2048;

u32 add(PacketRing& ring, const DockHeader& header, std::span<const comm_iovec> payload, u32 flags) {
  const bool is_urgent_report = header.type == kDockReport && &ring == &urgent_packets;
  if (!ring.add(header, payload, is_urgent_report ? kReservedForReplies : 0)) {
    ++tl_scm_link_errors.overflows;
    return 1;
  }
  if (header.type == kDockRequest) reply_waits = true;
  const bool wakes = flags & kTlUrgent || (flags & kTlBulk && ring.has_reached_threshold());
  if (wakes || notifies_always) ignore(KSQ_semaphore_signal(&to_send));
  return 0;
}

void transmit(std::span<const u8> bytes, const char* failure) {
  u32 length = static_cast<u32>(bytes.size());
  if (dock_fifo.transfer(u32{KSQ_XFER_MEM_TO_DEV} | DockFifo::kWait, const_cast<u8*>(bytes.data()),
                         &length) != KSQ_ST_OK)
    KSQ_abort(failure, "tl_scm_rbfr_xfer", length);
}

// Whether a packet, and not a notice, was written to the FIFO last.
bool fifo_ends_with_packet;

// Notifies the host with an empty packet. While the FIFO still contains data, the host will read it anyway, so this is
// not needed. However, the host only reads its ring after a notice, so one must follow the packets that were written to
// the FIFO before the ring was used.
void tl_scm_hal_send_dummy_pkt() {
  struct {
    DockHeader header{.type = kDockNotification};
    u32 checksum;
  } notice;
  const comm_iovec header{&notice.header, sizeof notice.header};
  notice.checksum = tl_scm_checksum(&header, 1);
  u8* const bytes = reinterpret_cast<u8*>(&notice);
  u32 length = sizeof notice;
  if (dock_fifo.free_bytes() == dock_fifo.max_transfer_size()) {
    if (dock_fifo_write(&dock_fifo, bytes, &length))
      KSQ_abort("%s: dock send failed", "tl_scm_hal_send_dummy_pkt");
  } else if (fifo_ends_with_packet && tl_scm_host_ring_is_used()) {
    transmit({bytes, length}, "%s: send failed, size[%d]");
  } else {
    return;
  }
  fifo_ends_with_packet = false;
}

// Pauses between two checks whether the host has read its full ring, in microseconds. Each check wakes the host's
// memory and the always-on processor, so the pauses become longer while the host sleeps.
constexpr u64 kMinHostRingCheckPause = 1000, kMaxHostRingCheckPause = 32'000;

// Notifies the host that its ring is full, and waits. Returns true if the packets' destination has changed meanwhile:
// to a new ring in the host's memory, to the dock FIFO, or back.
bool wait_for_space_in_host_ring(u64 pause) {
  tl_scm_hal_send_dummy_pkt();
  KSQ_scheduler_pause(pause);
  return tl_scm_select_packet_destination();
}

// Writes the first bytes for which there is room, and returns their number. Waits until there is room for a word.
u32 write_to_fifo(std::span<const u8> bytes) {
  const u32 room = std::max(dock_fifo.free_bytes() & ~(kDockAlignment - 1), kDockAlignment);
  const u32 length = std::min(static_cast<u32>(bytes.size()), room);
  transmit(bytes.first(length), "%s: send failed, size[%d]");
  fifo_ends_with_packet = true;
  return length;
}

// Sends the packets that are in the ring now, and returns whether there were any. Later packets wait for the next
// call. Otherwise, replies would have to wait as long as reports arrive faster than the host reads them. A packet stays
// in the ring until all of it is sent, since it must be repeated if the destination changes.
bool send_packets(PacketRing& ring) {
  const u32 present = ring.used();
  u32 left = present;  // number of bytes of these packets that the ring still contains
  u32 begun = 0;       // number of bytes of the ring's first packet that are already sent
  u64 pause = kMinHostRingCheckPause;
  while (left) {
    const auto part = ring.next(begun, left - begun);
    const bool is_remote = tl_scm_host_ring_is_used();
    if (is_remote && tl_scm_host_ring_is_replaced()) {
      // The host expects the answer to its request in the new ring already. This answer may be among the next bytes.
      tl_scm_host_ring_publish_index();
      tl_scm_select_packet_destination();
      begun = 0;
    } else if (const u32 written = is_remote ? tl_scm_host_ring_write(part) : write_to_fifo(part)) {
      const u32 sent = begun + written;
      begun = sent == left ? 0 : ring.incomplete_bytes(sent);
      ring.remove(sent - begun);
      left -= sent - begun;
      if (is_remote) tl_scm_host_ring_publish_bytes(begun);
      pause = kMinHostRingCheckPause;
    } else {
      if (wait_for_space_in_host_ring(pause)) begun = 0;
      pause = std::min(2 * pause, kMaxHostRingCheckPause);
    }
    // While a reply waits, only the next bulk report is still sent. The reply has also signalled `to_send`, so the
    // other bulk reports follow right after it.
    if (left && reply_waits && &ring == &bulk) left = ring.first_packet_size();
  }
  log_transfer();
  return present;
}

void tl_scm_tx_main(void*) {
  for (;;) {
    ignore(KSQ_semaphore_wait(&to_send));
    // The host may have requested another ring for the packets, or none. The change takes effect here, between two
    // packets.
    tl_scm_select_packet_destination();
    const bool notifies_of_all = notifies_always;
    reply_waits = false;
    const bool is_urgent = send_packets(interrupt_packets) | send_packets(urgent_packets),
               had_bulk = send_packets(bulk);
    const bool is_remote = (is_urgent || had_bulk) && tl_scm_host_ring_is_used();
    const bool is_full = is_remote && tl_scm_host_ring_publish_index();
    const bool wakes = host_wakes.load() > 0;
    if (is_urgent || had_bulk) {
      on_data_sent_to_host();
      StateReport::send_pending();
    }
    if (!is_urgent && !is_full && !wakes && !(is_remote && notifies_of_all)) continue;
    last_notice = microseconds_now();
    tl_scm_hal_send_dummy_pkt();
    if (wakes) --host_wakes;
  }
}

void tl_scm_read(std::span<u8> bytes) {
  if (bytes.size() % kDockAlignment)
    KSQ_abort("%s: invalid read_size[%d]", "tl_scm_read", static_cast<int>(bytes.size()));
  while (!bytes.empty()) {
    u32 length = std::min(static_cast<u32>(bytes.size()), dock_fifo.max_transfer_size());
    if (dock_fifo.transfer(u32{KSQ_XFER_DEV_TO_MEM} | DockFifo::kWait, bytes.data(), &length) != KSQ_ST_OK)
      KSQ_abort("%s: rcv failed, size[%d]", "tl_scm_read", length);
    bytes = bytes.subspan(length);
  }
}

struct Request {
  DockHeader header;
  alignas(u32) u8 payload[kMaxDockRequestSize + sizeof(u32)];  // the payload, followed by the checksum
};

void receive(Request& request) {
  constexpr u8 kNothing = 0xA7;
  std::ranges::fill(request.payload, kNothing);
  tl_scm_read({reinterpret_cast<u8*>(&request.header), sizeof request.header});
  const u32 length = request.header.length;
  if (length > kMaxDockRequestSize) KSQ_abort("%s: invalid rx pld_sz[%d]", "tl_scm_rx_main", length);
  tl_scm_read(std::span(request.payload).first(length + sizeof(u32)));
  ++stats.received;

  const comm_iovec parts[] = {{&request.header, sizeof request.header}, {request.payload, length}};
  const u32 computed = tl_scm_checksum(parts, 2);
  u32 sent;
  std::memcpy(&sent, &request.payload[length], sizeof sent);
  if (computed != sent) KSQ_abort("[dock ch tl]: xsum err [comp=%#x; rcvd=%#x]", computed, sent);
  if (request.header.size != sizeof request.header)
    KSQ_abort("[dock ch tl]: hdr sz err [sz=%#x]", request.header.size);
}

void count_dropped_packet(SaturatingCounter& reason) {
  ++reason;
  ++tl_scm_link_errors.dropped;
}

void answer(Request& request) {
  const DockHeader& header = request.header;
  if (header.type != kDockRequest) {
    count_dropped_packet(stats.unknown_types);
    return;
  }
  const tl_scm_endpoint* const endpoint = tl_scm_ep_lookup(header.interface);
  if (!endpoint) {
    count_dropped_packet(stats.unknown_interfaces);
    return;
  }
  const u32 length = dock_padded_size(
      hid_req_dispatch(request.payload, header.length, endpoint->requests, header.interface));
  if (length > sizeof request.payload) KSQ_abort("%s: invalid reply sz[%d]", "__process_rx_pkt", length);
  const comm_iovec reply{request.payload, length};
  const u16 echo = header.echo;
  // Time between two attempts to send the reply, in microseconds. Attempts fail while there is no room, for example
  // until a host that was asleep has read the waiting data.
  constexpr u64 kPause = 1000;
  while (tl_scm_pkt_send(kDockRequest, header.tag, header.interface, &echo, &reply, 1, kTlUrgent))
    KSQ_scheduler_pause(kPause);
  ++stats.replied;
}

void tl_scm_rx_main(void*) {
  static Request request;
  for (;;) {
    receive(request);
    answer(request);
  }
}

void create_thread(const char* name, void (*entry)(void*), u32 stack_size, u32 priority) {
  if (!KSQ_thread_create(name, entry, nullptr, nullptr, stack_size, priority))
    KSQ_abort("Unable to create %s thread", name);
}
}  // namespace

// A weak definition (see the declaration above): the second generation defines a larger ring, which replaces this one.
constinit PacketRing tl_scm_bulk_ring(bulk_space, kBulkSendThreshold);

bool tl_scm_start() {
  if (dock_channel.start() != KSQ_ST_OK || dock_fifo.start(&dock_channel) != KSQ_ST_OK) return false;
  if (general_purpose_dma.start() == KSQ_ST_OK) general_purpose_dma.enable(true);
  gp_dma_channel_setup();
  create_thread("tl_scm_tx", tl_scm_tx_main, 2048, 25);
  create_thread("tl_scm_rx", tl_scm_rx_main, 5120, 20);
  return true;
}

tl_scm_registration tl_scm_ep_register(u8 endpoint, const HidRequests* requests) {
  if (tl_scm_ep_lookup(endpoint)) return kTlRegisteredAlready;
  if (endpoint_count == kMaxEndpoints) return kTlTableFull;
  endpoints[endpoint_count] = {endpoint, 0, requests};
  ++endpoint_count;
  return kTlRegistered;
}

tl_scm_endpoint* tl_scm_ep_lookup(u8 endpoint) {
  const std::span used(endpoints, endpoint_count);
  const auto found = std::ranges::find(used, endpoint, &tl_scm_endpoint::id);
  return found == used.end() ? nullptr : &*found;
}

u32 tl_scm_send(u8 endpoint, const comm_iovec* parts, u32 count, u32 flags) {
  tl_scm_endpoint* const sender = tl_scm_ep_lookup(endpoint);
  if (!sender) return 1;
  constexpr u16 kNoEcho = 0;
  if (tl_scm_pkt_send(kDockReport, static_cast<u8>(sender->reports), endpoint, &kNoEcho, parts, count,
                      flags)) {
    ++stats.failed_sends;
    ++tl_scm_link_errors.failed_sends;
    return 1;
  }
  ++sender->reports;
  return 0;
}

u32 tl_scm_pkt_send(u8 type, u8 tag, u8 endpoint, const u16* echo, const comm_iovec* parts, u32 count,
                    u32 flags) {
  const DockHeader header{.type = DockPacketType{type},
                          .tag = tag,
                          .interface = endpoint,
                          .echo = static_cast<u8>(*echo),
                          .reserved = static_cast<u8>(*echo >> 8)};
  const std::span payload(parts, count);
  if (!KSQ_arch_in_thread_context()) return add(interrupt_packets, header, payload, flags);
  const LockGuard guard(writing);
  return add(flags & kTlUrgent ? urgent_packets : bulk, header, payload, flags);
}

u32 tl_scm_checksum(const comm_iovec* parts, u32 count) {
  DockChecksum sum;
  for (const comm_iovec& part : std::span(parts, count))
    sum.add({static_cast<const u8*>(part.bytes), part.length});
  return sum.value();
}

void tl_scm_wake_host() {
  ++host_wakes;
  ignore(KSQ_semaphore_signal(&to_send));
}

void tl_scm_enable_notifications(bool on) {
  notifies_always = on;
  if (on) ignore(KSQ_semaphore_signal(&to_send));
}
bool tl_scm_notifications_are_enabled() { return notifies_always; }

tl_scm_stats tl_scm_get_stats() {
  tl_scm_stats all = stats;
  const auto levels = [](const PacketRing& ring) { return tl_scm_stats::Ring{ring.max_used, ring.size()}; };
  all.urgent = levels(urgent_packets);
  all.interrupt = levels(interrupt_packets);
  all.bulk = levels(bulk);
  all.urgent_overflows = urgent_packets.overflows;
  all.interrupt_overflows = interrupt_packets.overflows;
  all.bulk_overflows = bulk.overflows;
  return all;
}

void tl_scm_stats_reset() {
  stats = {};
  for (PacketRing* ring : {&urgent_packets, &interrupt_packets, &bulk}) {
    ring->max_used = 0;
    ring->overflows = {};
  }
}

IoStatus comm_status_to_hid_status(CommStatus status) {
  switch (status) {
    case CommStatus::ok: return IoStatus::ok;
    case CommStatus::wrong_state: return IoStatus::not_permitted;
    case CommStatus::not_ready: return IoStatus::not_ready;
    case CommStatus::unsupported: return IoStatus::unsupported;
    default: return IoStatus::bad_argument;
  }
}
