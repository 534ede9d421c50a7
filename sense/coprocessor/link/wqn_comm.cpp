#include "sense/coprocessor/link/wqn_comm.h"

#include <cstring>

#include "common/link/smd_ring.h"
#include "common/saturating.h"
#include "kernel/crash.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/lock.h"
#include "kernel/threads/queue.h"
#include "kernel/threads/thread.h"
#include "sense/coprocessor/link/control.h"
#include "sense/platform/devices.h"
#include "sense/platform/interfaces/statistics.h"
#include "sense/platform/startup.h"

namespace {
constexpr u32 kEndpointUnavailableStatus = 2;

struct EndpointCounters {
  SaturatingCounter unused, sequence_errors, unused_too[2], sent, received;
};

struct wqn_comm_ep {
  enum Status : u8 { has_handler = 1, is_registered = 2, is_ready = 3 };

  u8 status;
  u16 sent, expected;  // sequence numbers of the next message in each direction
  wqn_message_handler message;
  wqn_state_handler state;
  EndpointCounters counters;
} endpoints[kCoprocessorEndpointCount];

struct {
  SaturatingCounter unused, unknown_endpoints, wrong_headers, unused_too[2];
} totals;
static_assert(sizeof totals == 20);

enum LinkState : u32 { idle, starting, ring_addresses_sent, ready } link_state;

void wqn_comm_send_msg(CoprocessorCommand command, u32 argument = 0) {
  if (const KSQ_status status = coprocessor_inbox.send(coprocessor_control_word(command, argument).word, 0))
    KSQ_abort("wqn comm: send_msg failed, ret[%d], opcode[%d]", status, command);
}

class SharedRing final : public SmdRing {
 public:
  void share_memory(std::span<std::byte> memory) {
    if (const KSQ_status status = KSQ_mc_register_local(memory.data(), memory.size(), &cookie_, 0))
      KSQ_abort("mc register local failed[%d]", status);
    if (const KSQ_status status = KSQ_mc_assume(cookie_)) KSQ_abort("mc assume failed[%d]", status);
  }

 private:
  void acquire(u32 offset, u32 size) override {
    if (const KSQ_status status = KSQ_mc_assume_subrange(cookie_, offset, size))
      KSQ_abort("assume_subrange failed, status[#%x], offset[%d], size[%zu]", status, offset,
                std::size_t{size});
  }
  void release(u32 offset, u32 size) override {
    if (const KSQ_status status = KSQ_mc_release_subrange(cookie_, offset, size))
      KSQ_abort("release_subrange failed, status[#%x], offset[%d], size[%zu]", status, offset,
                std::size_t{size});
  }
  void notify_reader() override { wqn_comm_send_msg(kMessageReady); }

  KSQ_mc_cookie cookie_;
};
alignas(SmdRing::kCacheLineSize) std::byte our_memory[kOutgoingRingSize], their_memory[kIncomingRingSize];
SharedRing rings[2];
SharedRing &our_ring = rings[0], &their_ring = rings[1];
_ksq_lock sending;  // protects the ring for sending and the sequence numbers
u32 reset_count;    // how often the endpoints were reset; changes while `sending` is held

void iop_smd_ring_init(std::byte* address, u32 size, u32 index) {
  rings[index].share_memory({address, size});
  rings[index].begin({address, size}, true);
}

_ksq_queue words;
_ksq_semaphore words_received;
[[gnu::used]] struct {
  u32 words[10];
  u32 next;
} history;  // the latest words of the link, for debugging

wqn_comm_ep* find(u32 endpoint) { return endpoint < std::size(endpoints) ? &endpoints[endpoint] : nullptr; }

void receive_words() {
  for (u32 word; coprocessor_outbox.receive(&word) == KSQ_ST_OK;) {
    history.words[history.next] = word;
    history.next = (history.next + 1) % std::size(history.words);
    if (KSQ_queue_try_add(&words, &word) != KSQ_ST_OK) KSQ_abort("mbox queue out of space");
  }
}

void wqn_comm_mbox_irq(void*) {
  receive_words();
  coprocessor_outbox.acknowledge();
  receive_words();  // the acknowledgement may also have cleared the interrupt of a word that has just arrived
  ignore(KSQ_semaphore_signal(&words_received));
}

void wqn_comm_rx_check(std::span<const std::byte> packet) {
  wqn_comm_pkt_header header;
  if (packet.size() < sizeof header) KSQ_abort("invalid pkt_size[%zu]", packet.size());
  std::memcpy(&header, packet.data(), sizeof header);
  wqn_comm_ep* const endpoint = find(header.endpoint);
  if (!endpoint) {
    ++totals.unknown_endpoints;
    return;
  }
  const auto payload = packet.subspan(sizeof header);
  if (header.version != 1 || header.size != sizeof header || header.length > payload.size()) {
    ++totals.wrong_headers;
    return;
  }
  if (endpoint->status != wqn_comm_ep::is_ready) KSQ_abort("invalid ep_status[%d]", endpoint->status);
  if (header.sequence != endpoint->expected) {
    ++endpoint->counters.sequence_errors;
    KSQ_abort("invalid rx sequence num, local[%d], remote[%d]", endpoint->expected, header.sequence);
  }
  ++endpoint->expected;
  ++endpoint->counters.received;
  endpoint->message(payload.data(), header.length, header.opcode, header.detail);
}

void read_messages() {
  static std::byte packet[kMaxCoprocessorMessageSize];
  for (;;) {
    const SmdRing::Frame frame = their_ring.read(packet);
    switch (frame.state) {
      case SmdRing::Frame::none: return;
      case SmdRing::Frame::complete: wqn_comm_rx_check(frame.message); break;
      case SmdRing::Frame::invalid_index: KSQ_abort("Invalid index[%u]", frame.value);
      case SmdRing::Frame::invalid_magic: KSQ_abort("Invalid magic[#%x]", frame.value);
      case SmdRing::Frame::empty: KSQ_abort("Invalid pkt with size 0");
      case SmdRing::Frame::too_long: KSQ_abort("not enough space for the pkt[%d]", frame.value);
    }
  }
}

// Sends the addresses of the rings to the other processor. It may request them at any time, since it may have been
// restarted.
void send_ring_addresses() {
  if (link_state != idle) wqn_comm_reset_endpoints();
  link_state = starting;
  wqn_comm_send_msg(kSenderRingAddress, static_cast<u32>(KSQ_vm_virt_to_phys(our_memory)));
  wqn_comm_send_msg(kSenderRingLength, sizeof our_memory);
  wqn_comm_send_msg(kReceiverRingAddress, static_cast<u32>(KSQ_vm_virt_to_phys(their_memory)));
  wqn_comm_send_msg(kReceiverRingLength, sizeof their_memory);
  link_state = ring_addresses_sent;
}

void register_endpoint(u32 number) {
  if (link_state != ready) KSQ_abort("ep_reg with invalid state[%d]", link_state);
  if (wqn_comm_ep_set(number, nullptr, false)) KSQ_abort("ep register failed, ep[%d]", number);
  wqn_comm_send_msg(kEndpointRegistered, number);
  if (endpoints[number].state) endpoints[number].state(1);
}

void handle_word(CoprocessorControlWord word) {
  switch (word.command) {
    case kStartLink: send_ring_addresses(); return;
    case kRingsReady:
      link_state = ready;
      wqn_comm_send_msg(kRingsReady);
      return;
    case kRegisterEndpoint: register_endpoint(word.endpoint); return;
    case kMessageReady:
      if (link_state != ready) KSQ_abort("msg_ready with invalid state[%d]", link_state);
      read_messages();
      return;
    default: KSQ_abort("wqn_comm: unknown opcode[%d]", +word.command);
  }
}

void wqn_comm_thread(void*) {
  for (;;) {
    ignore(KSQ_semaphore_wait(&words_received));
    for (CoprocessorControlWord word; KSQ_queue_try_remove(&words, &word) == KSQ_ST_OK;) handle_word(word);
  }
}

bool wqn_comm_init() {
  constexpr u32 kStack = 2048, kPriority = 20, kWords = 8;
  iop_smd_ring_init(our_memory, sizeof our_memory, 0);
  iop_smd_ring_init(their_memory, sizeof their_memory, 1);
  comm_counters_set_region(kCoprocessorCounters, totals);
  if (KSQ_queue_init(&words, kWords, sizeof(CoprocessorControlWord)) != KSQ_ST_OK) return false;
  if (!KSQ_thread_create("wqn_comm", wqn_comm_thread, nullptr, nullptr, kStack, kPriority))
    KSQ_abort("Unable to create wqn_comm thread");
  coprocessor_outbox.line = coprocessor_interrupt_line();
  return coprocessor_inbox.start() == KSQ_ST_OK && coprocessor_outbox.start() == KSQ_ST_OK &&
         coprocessor_outbox.set_callback(wqn_comm_mbox_irq, nullptr) == KSQ_ST_OK;
}
}  // namespace

REGISTER_START(coprocessor_link, wqn_comm_init);

u32 wqn_comm_ep_attach(u32 endpoint, wqn_message_handler message, wqn_state_handler state) {
  if (wqn_comm_ep_set(endpoint, message, true)) return kEndpointUnavailableStatus;
  endpoints[endpoint].state = state;
  return 0;
}

u32 wqn_comm_ep_set(u32 number, wqn_message_handler message, u32 is_local) {
  wqn_comm_ep* const endpoint = find(number);
  if (!endpoint) return kEndpointUnavailableStatus;
  if (is_local) endpoint->message = message;
  endpoint->status |= is_local ? wqn_comm_ep::has_handler : wqn_comm_ep::is_registered;
  return 0;
}

u32 iop_smd_write_vec(u32 number, const void* payload, u32 length, u32 opcode) {
  // The ring has no space for a forwarded request while it contains another message. The lock is not held during the
  // pauses, since the other processor may restart meanwhile. The caller then has to repeat its request.
  constexpr u32 kTimeout = 150'000, kPause = 20;  // in microseconds
  const u32 resets = reset_count;
  for (u32 waited = 0; waited < kTimeout; waited += kPause) {
    if (waited) KSQ_scheduler_pause(kPause);
    const LockGuard guard(sending);
    wqn_comm_ep* const endpoint = find(number);
    if (!endpoint || endpoint->status != wqn_comm_ep::is_ready || reset_count != resets)
      return kEndpointUnavailableStatus;
    const wqn_comm_pkt_header header{.endpoint = static_cast<u8>(number),
                                     .opcode = static_cast<u8>(opcode),
                                     .sequence = endpoint->sent,
                                     .length = length};
    const SmdRing::MessagePart parts[] = {std::as_bytes(std::span(&header, 1)),
                                          {static_cast<const std::byte*>(payload), length}};
    if (!our_ring.write(parts)) continue;
    ++endpoint->sent;
    ++endpoint->counters.sent;
    return 0;
  }
  KSQ_abort("iop_smd_write_vec failed");
}

u32 wqn_comm_rx_free() { return their_ring.free_bytes(); }

void wqn_comm_reset_endpoints() {
  {
    const LockGuard guard(sending);
    link_state = idle;
    ++reset_count;
    // Also clears the other side's indices: it does not use the rings until it receives their addresses.
    our_ring.begin(our_memory, true);
    their_ring.begin(their_memory, true);
    for (wqn_comm_ep& endpoint : endpoints) {
      endpoint.status &= wqn_comm_ep::has_handler;
      endpoint.sent = endpoint.expected = 0;
    }
  }
  for (const wqn_comm_ep& endpoint : endpoints)
    if (endpoint.state) endpoint.state(0);
}
