#include "soc/command_bus.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace soc {
namespace {
enum Register : u64 {
  kCommand = 0x00,
  kReceivedByte = 0x04,
  kFillLevels = 0x08,
  kEnable = 0x10,
  kEvents = 0x14,
  kInterruptMask = 0x18,
  kControl = 0x1C,
  kConfiguration = 0x2C,
};
enum Event : u32 {
  kClockHeldLow = 1 << 4,
  kCommandsDone = 1 << 16,
  kByteReceived = 1 << 19,
  kThresholdReached = 1 << 20,
  kNoAcknowledge = 1 << 21,
  kTimedOut = 1 << 23,
  kTransferDone = 1 << 27,
  kBusy = 1 << 28,
};
constexpr u32 kEnabledBit = 1u << 31;

union Control {
  u32 word = 0;
  Field32<8, 10> once;
  Bit32<9> reset_commands;
  Bit32<10> reset_received;
  Bit32<11> on;
};
}  // namespace

u32 CommandBus::status() const { return events_ | kBusy * is_busy_ | kClockHeldLow * clock_held_; }

u64 CommandBus::read(u64 offset, int width) {
  switch (offset) {
    case kReceivedByte: {
      if (received_.empty())
        throw std::runtime_error("more is read from the command bus than it has received");
      const u8 byte = received_.front();
      received_.pop_front();
      continue_transfer();
      return byte;
    }
    case kFillLevels:
      return std::min<u64>(commands_.size(), 0xFF) | std::min<u64>(received_.size(), 0xFF) << 8;
    case kEvents: return status();
    default: return RegisterStorage::read(offset, width);
  }
}

void CommandBus::write(u64 offset, int width, u64 value) {
  const u32 word = static_cast<u32>(value);
  switch (offset) {
    case kCommand:
      if (commands_.size() == kCommandFifoDepth) throw std::runtime_error("the command bus's FIFO overflows");
      commands_.push_back(word);
      break;
    case kEvents: events_ &= ~word; break;
    case kControl: write_control(word); break;
    default: RegisterStorage::write(offset, width, value);
  }
  raise_events(0);
  continue_transfer();
}

void CommandBus::write_control(u32 word) {
  Control control{.word = word};
  if (control.reset_commands) {
    commands_.clear();
    word_done_.cancel();
    is_waiting_ = is_busy_ = has_failed_ = false;
  }
  if (control.reset_received) received_.clear();
  control.once = 0;
  set(kControl, control.word);
}

bool CommandBus::is_on() const {
  return Control{.word = static_cast<u32>(get(kControl))}.on && get(kEnable) & kEnabledBit;
}

SequencerLink::Result CommandBus::execute(u32 word, const SerialSettings&, std::vector<u32>& received) {
  if (!is_on()) throw std::runtime_error("a sequencer sends words to a two-wire master that is off");
  std::vector<u8> bytes;
  const auto [acknowledged, duration] = bus_.execute({word}, bytes);
  if (duration > kMaxWaitTime) {
    sequencer_error_ = kTimedOut;
    return {false, kMaxWaitTime};
  }
  sequencer_error_ = acknowledged ? 0u : u32{kNoAcknowledge};
  received.insert(received.end(), bytes.begin(), bytes.end());
  return {acknowledged, duration};
}

bool CommandBus::on_nack() {
  raise_events(sequencer_error_);
  return get(kInterruptMask) & sequencer_error_;
}

void CommandBus::raise_events(u32 events) {
  events_ |= events;
  chip_.set_interrupt_line(line_, status() & get(kInterruptMask));
}

void CommandBus::hold_clock_low(bool on) {
  clock_held_ = on;
  if (!on && std::exchange(is_waiting_, false)) finish_word();
}

void CommandBus::fail_transfer(u32 events) {
  word_done_.cancel();
  is_busy_ = false;
  has_failed_ = true;
  raise_events(events | kTransferDone);
}

// Sends the next word. The master holds the clock while there is no word, or no room for the bytes that it will
// receive.
void CommandBus::continue_transfer() {
  if (!is_on() || has_failed_ || is_waiting_ || word_done_.is_set() || commands_.empty()) return;
  const TwoWireWord word{commands_.front()};
  if (word.read && received_.size() + word.byte > kReceiveFifoDepth) return;
  if (word.read && !word.byte) throw std::runtime_error("the command bus must read at least one byte");
  if (word.start) is_busy_ = true;
  word_bytes_.clear();
  const auto [acknowledged, duration] = bus_.execute(word, word_bytes_);
  acknowledged_ = acknowledged;
  word_done_.set(duration);
}

void CommandBus::finish_word() {
  is_waiting_ = clock_held_;
  if (is_waiting_) return;
  if (!acknowledged_) {
    fail_transfer(kNoAcknowledge);
    return;
  }
  const TwoWireWord word{commands_.front()};
  commands_.pop_front();
  received_.insert(received_.end(), word_bytes_.begin(), word_bytes_.end());
  u32 events = 0;
  if (!word_bytes_.empty()) events |= kByteReceived;
  if (received_.size() >= (get(kConfiguration) >> 8 & 0xFF)) events |= kThresholdReached;
  if (commands_.empty()) events |= kCommandsDone;
  if (word.stop) {
    is_busy_ = false;
    events |= kTransferDone;
  }
  raise_events(events);
  continue_transfer();
}

}  // namespace soc
