#include <algorithm>
#include <utility>

#include "kernel/trace/pulvo.h"
#include "sense/touch/device/zembla.h"
#include "sense/touch/raw/link/channels.h"
#include "sense/touch/raw/link/counters.h"
#include "sense/touch/raw/link/link_state.h"

_ksq_semaphore tulvo_fifo_sem;

namespace {
constexpr ChipChannel kTransferChannel{}, kNotificationChannel{.parameter = 7};
constexpr u32 kNotificationSize = 8, kAcknowledgementSize = 12;  // sizes in bytes

ChannelBuffers<kMaxTransferSize> fifo_buffers;
ChannelBuffers<kNotificationSize> flipboard_buffers;
ChannelBuffers<kAcknowledgementSize> acknowledgement_buffers;
constinit ZemblaChannel fifo_out(1, fifo_buffers.sent, fifo_buffers.received);
constinit ZemblaChannel flipboard(2, flipboard_buffers.sent, flipboard_buffers.received);
constinit ZemblaChannel acknowledgements(11, acknowledgement_buffers.sent, acknowledgement_buffers.received);

_ksq_semaphore zembla_fifo_out_done_sem, acknowledgement_sent;
bool is_acknowledging;
ZemblaHooks hooks;
// Sequence numbers of the last packet that the firmware had to acknowledge, and of the last other packet.
u8 last_acknowledged = 0xFF, last_unacknowledged = 0xFF;

void zembla_irq(Sequencer*, u32, void*) {
  count(kNotificationReceived);
  KSQ_pulvo_trace_buffer_add_user_string("ZEMBLA INT");
  ignore(KSQ_semaphore_signal(&tulvo_fifo_sem));
}
void zembla_fifo_out_irq(Sequencer*, u32, void*) { ignore(KSQ_semaphore_signal(&zembla_fifo_out_done_sem)); }
void zembla_ack_irq(Sequencer*, u32, void*) { ignore(KSQ_semaphore_signal(&acknowledgement_sent)); }

// Returns the number of bytes that the controller has announced. Takes the notice before the interrupt is armed again:
// the controller may send another one at once, and there is only room for one.
u32 pop_announced_size() {
  u32 bytes = 0;
  if (flipboard.result_count()) {
    const auto notice = flipboard.pop_message();
    bytes = notice[0] | notice[1] << 8u;
  }
  flipboard.arm();
  return bytes;
}

bool fetch_packet_part(std::span<u8> part) {
  fifo_out.set_header({ZemblaTransfer::read, ZemblaTransfer::fifo, static_cast<u16>(part.size())});
  fifo_out.run(transfer_words_for(static_cast<u32>(part.size())));
  ignore(KSQ_semaphore_wait(&zembla_fifo_out_done_sem));
  const bool has_arrived = fifo_out.result_count();
  if (has_arrived) {
    const auto message = fifo_out.pop_message();  // padded to whole words
    std::copy_n(message.begin(), std::min(message.size(), part.size()), part.begin());
  }
  return has_arrived;
}

// Fetches all waiting data as one block, in several transfers if necessary. Also fetches blocks that are too long,
// since the controller would otherwise offer them again. Returns an empty range if the block is damaged.
std::span<u8> fetch_block(u32 size) {
  static u8 block[kMaxBlockSize];
  const bool has_room = size <= sizeof block;
  bool is_complete = has_room && size >= zembla_packet_size(0);
  for (u32 at = 0, part; at < size; at += part) {
    part = std::min(size - at, kMaxTransferSize);
    is_complete &= fetch_packet_part(std::span(block).subspan(has_room ? at : 0, part));
  }
  return is_complete && has_valid_checksum(std::span(block).first(size)) ? std::span(block).first(size)
                                                                         : std::span<u8>{};
}

// Waits until the last acknowledgement is sent. The sequencer sends it after the transfer of a request has ended;
// preparing the next acknowledgement earlier would cancel it.
void finish_acknowledgement() {
  constexpr s64 kTimeout = 20'000;  // in microseconds
  if (std::exchange(is_acknowledging, false))
    ignore(KSQ_semaphore_wait_timeout(&acknowledgement_sent, kTimeout));
}

void acknowledge_packet(const ZemblaPacket& packet) {
  enum Status : u8 { kSequenceContinuation, kSequenceStart };
  count(kPacketAcknowledged);
  switch (packet.status) {
    case kSequenceContinuation: count(kSequenceContinued); break;
    case kSequenceStart:
      last_acknowledged = 0xFF;
      last_unacknowledged = 0xFF;
      count(kSequenceStarted);
      break;
    default: count(kUnknownAcknowledgement); break;
  }
  ZemblaPacket answer = packet;
  answer.status |= 0x80;
  constexpr u32 kFiller = 0x55'5555;
  finish_acknowledgement();
  acknowledgements.set_header(
      {ZemblaTransfer::write, ZemblaTransfer::control, kAcknowledgementSize, packet.status | kFiller << 8});
  write_packet(acknowledgements.message(), answer, {});
  acknowledgements.run(transfer_words_for(kAcknowledgementSize));
  is_acknowledging = true;
}

void check_sequence(const ZemblaPacket& packet, u8& last, LinkEvent gap) {
  if (packet.sequence != static_cast<u8>(last + 1)) count(gap);
  last = packet.sequence;
}

void handle_packet(const ZemblaPacket& packet, std::span<u8> bytes) {
  enum Type : u8 {
    kUnacknowledged = 1,
    kSecondUnacknowledged = 2,
    kAcknowledged = 3,
    kNumbered = 4,
    kTrace = 5
  };
  constexpr u8 kTraceReport = 0x54;
  const auto payload = bytes.subspan(sizeof packet, packet.length);
  switch (packet.type) {
    case kUnacknowledged:
    case kSecondUnacknowledged: hooks.on_packet(payload, false); return;
    case kAcknowledged:
      acknowledge_packet(packet);
      check_sequence(packet, last_acknowledged, kGapInAcknowledgedPackets);
      hooks.on_packet(payload, true);
      return;
    case kNumbered:
      check_sequence(packet, last_unacknowledged, kGapInUnacknowledgedPackets);
      hooks.on_packet(payload, false);
      return;
    case kTrace:
      bytes[sizeof packet - 1] = kTraceReport;
      hooks.on_packet(bytes.subspan(sizeof packet - 1, packet.length + 1u), false);
      return;
    default: return;
  }
}
}  // namespace

void drain_fifo() {
  const u32 size = pop_announced_size();
  if (!size) return;
  std::span block = fetch_block(size);
  if (block.empty()) {
    count(kBadBlock);
    return;
  }
  while (block.size() >= zembla_packet_size(0)) {
    ZemblaPacket packet;
    std::memcpy(&packet, block.data(), sizeof packet);
    const u32 step = zembla_packet_size(packet.length);
    if (step > block.size()) break;
    handle_packet(packet, block);
    block = block.subspan(step);
  }
  if (!block.empty()) count(kBlockOverrun);
}

bool start_fifo(const ZemblaHooks& zembla_hooks) {
  hooks = zembla_hooks;
  flipboard.set_header({ZemblaTransfer::read, ZemblaTransfer::flipboard, kNotificationSize, 0xDEAD'BEEF});
  return flipboard.start(kNotificationChannel, zembla_irq, true) &&
         fifo_out.start(kTransferChannel, zembla_fifo_out_irq) &&
         acknowledgements.start(kTransferChannel, zembla_ack_irq);
}
bool enable_notifications(bool on) { return flipboard.enable(on); }
