#include "soc/display/frame_controller.h"

#include <cstring>
#include <stdexcept>
#include <utility>

#include "chip/display.h"

namespace soc {
namespace {
enum Register : u64 {
  kStopRequest = 0x8E18,
  kFrameSlots = 0x80F4,
  kLogTexts = 0x82F4,
  kPresentationTimeHigh = 0x84FC,
  kPresentationTimeLow = 0x857C,
  kShownFrames = 0x85FC,
  kEventTimeHigh = 0x8684,
  kEventTimeLow = 0x8704,
  kEventKinds = 0x8784,
  kEventTimestamps = 0x8884,
  kFrameInfoTimesHigh = 0x8E1C,
  kFrameInfoTimesLow = 0x8E9C,
  kFrameInfoFrameNumbers = 0x8F1C,
  kVersion = 0x1'0000,
  kRunControl = 0x1'0008,
  kInterruptEnable = 0x1'0028,
  kInterrupts = 0x1'002C,
  kInbox = 0x1'0030,
  kInboxWrite = 0x1'0034,
  kOutbox = 0x1'003C,
  kEngineVersion = 0x4'00B4,
  kEngineWindowAddresses = 0x4'0024,
  kDueTimeLow = 0x4'4814,
  kDueTimeHigh = 0x4'4818,
  kCommandAddressLow = 0x4'481C,
  kCommandAddressHigh = 0x4'4820,
  kCommandLength = 0x4'4824,
  kQueueEntry = 0x4'4828,
  kModeRequest = 0x4'580C,
  kMode = 0x4'5808,
  kPipeInterrupts = 0x4'5828,
  kPanelSyncControl = 0x4'882C,
};
constexpr u32 kRunBit = 1, kPanelSyncEnableBits = 0xF;
constexpr u32 kInboxHasSpaceBit = 1, kOutboxNotEmptyBit = 1 << 3, kMailboxEmptyBit = 1 << 17;
constexpr u32 kStoppedStatus = 1 << 3, kSlotDoneFlag = 1 << 3, kEventMessage = 0, kFrameShownMessage = 1,
              kFrameInfoMessage = 2, kLogLineMessage = 3, kFatalMessage = 4;
constexpr u32 kBurnInEventKind = 3,
              kWearCountedEventCode = 15;  // kind and code of the event "the wear of a frame was counted"
}  // namespace

FrameController::FrameController(Chip& chip, RegisterStorage& registers, std::function<void(u64, u32)> write)
    : chip_(chip), registers_(registers), write_(std::move(write)) {
  reset_registers();
}

void FrameController::reset_registers() {
  registers_.set(kVersion, 0x307);
  registers_.set(kEngineVersion, 0x4'0000);
  registers_.set(kInbox, kInboxHasSpaceBit | kMailboxEmptyBit);
  registers_.set(kOutbox, kMailboxEmptyBit);
}

bool FrameController::runs() const { return word(kRunControl) == kRunBit; }

void FrameController::power_off() {
  ++power_losses_;
  discard_frames();
  is_normal_ = false;
  next_slot_ = next_entry_ = next_event_ = counts_ = 0;
  outbox_.clear();
  reset_registers();
  update_interrupt_lines();
}

// Converts a time to the processor's own clock, which is half a second behind the clock of the display's coprocessor.
u64 FrameController::to_controller_time(Time time) const {
  constexpr u64 kBehind = 12'345'678;
  const u64 ticks = time * 24 / kMicrosecond;
  return ticks > kBehind ? ticks - kBehind : 0;
}

bool FrameController::has_register(u64 offset) const {
  switch (offset) {
    case kStopRequest:
    case kRunControl:
    case kInterruptEnable:
    case kInterrupts:
    case kInbox:
    case kInboxWrite:
    case kOutbox:
    case kQueueEntry:
    case kModeRequest: return true;
    default: return false;
  }
}

u64 FrameController::read(u64 offset) {
  if (offset == kClockHighRegister) return now() >> 32;
  if (offset == kClockLowRegister) return now() & 0xFFFF'FFFF;
  if (outbox_.empty()) return 0;
  const u32 message = outbox_.front();
  outbox_.pop_front();
  if (outbox_.empty()) registers_.set(kOutbox, kMailboxEmptyBit);
  update_interrupt_lines();
  return message;
}

void FrameController::write(u64 offset, u32 value) {
  switch (offset) {
    case kStopRequest: return registers_.set(offset, value & 1 ? kStoppedStatus : 0);
    case kRunControl:
      if (value != kRunBit) {
        if (!last_log_line.empty()) send_log_line(std::exchange(last_log_line, {}));
        discard_frames();
      }
      registers_.set(offset, value);
      return;
    case kInterruptEnable: registers_.set(offset, value); return update_interrupt_lines();
    case kInterrupts:
      return update_interrupt_lines();  // an interrupt stays active as long as its cause exists
    case kInboxWrite:                   // the firmware has handled the message in this slot
      if (!(word(kFrameSlots + 4 * value) & kSlotDoneFlag))
        throw std::runtime_error("the firmware has returned a slot without handling it");
      return;
    case kQueueEntry: return schedule_frame(value);
    case kModeRequest:
      // The mode only changes between two frames. The request is ignored if the panel's signal is off, since there
      // are no frames then.
      if (is_stuck || !(word(kPanelSyncControl) & kPanelSyncEnableBits) || (!is_normal_ && !runs())) return;
      chip_.core.at((chip_.core.now() / kFramePeriod + 1) * kFramePeriod, [this, losses = power_losses_] {
        if (losses == power_losses_) change_mode();
      });
      return;
    default: return;  // the model ignores the control registers of the mailboxes
  }
}

void FrameController::change_mode() {
  is_normal_ = !is_normal_;
  registers_.set(kMode, is_normal_);
  registers_.set(kPipeInterrupts, registers_.get(kPipeInterrupts) | 1);
}

void FrameController::schedule_frame(u32 entry) {
  if (std::exchange(drops_next_frame, false)) return;
  const u64 due = u64{word(kDueTimeHigh)} << 32 | word(kDueTimeLow),
            address = u64{word(kCommandAddressHigh)} << 32 | word(kCommandAddressLow);
  const u32 words = word(kCommandLength) >> 8;
  const u32 frame = entry >> 16 & 0xF, is_counted = entry >> 22 & 1;
  counts_ |= is_counted << frame;
  const u64 ticks = due > now() ? due - now() : 0;
  chip_.core.schedule_after(ticks * kMicrosecond / 24 + 1, [=, this, start = starts_] {
    if (start == starts_) run_command(address, words);
  });
}

// Executes a command. It consists of packets, each with the address of the first register and the values to write.
void FrameController::run_command(u64 address, u32 words) {
  ++frames;
  const auto read_word = [&] {
    u32 value;
    std::memcpy(&value, chip_.core.memory(address, sizeof value).data(), sizeof value);
    address += 4;
    --words;
    return value;
  };
  while (words) {
    const u32 header = read_word();
    if ((header & 3) == 3) {  // the command continues at another address
      const u32 low = read_word();
      address = u64{header >> 28} << 32 | low;
      words = header >> 4 & 0x3F'FFFF;
      continue;
    }
    const u64 window = u64{word(kEngineWindowAddresses + 4 * (header >> 30))} >> 14 << 18;
    u64 offset = window | (header & 0x3'FFFC);
    const u32 step = header & 1 ? 4 : 0;  // 0: all values are written to the same register
    for (u32 count = (header >> 18 & 0xFFF) + 1; count; --count) {
      write_(offset, read_word());
      offset += step;
    }
  }
}

void FrameController::on_frame_shown(u32 frame, Time start) {
  if (!is_normal_) return;
  const u32 entry = std::exchange(next_entry_, (next_entry_ + 1) % 32);
  registers_.set(kPresentationTimeHigh + 4 * entry, to_controller_time(start) >> 32);
  registers_.set(kPresentationTimeLow + 4 * entry, to_controller_time(start) & 0xFFFF'FFFF);
  registers_.set(kShownFrames + 4 * entry, frame);
  send_command(kFrameShownMessage | entry << 8);
  if (counts_ >> frame & 1) {
    counts_ &= ~(1u << frame);
    ++counted_frames;
    send_event(kBurnInEventKind, kWearCountedEventCode, frame);
  }
  if (!reports_frame_info) return;
  registers_.set(kFrameInfoTimesHigh + 4 * entry, now() >> 32);
  registers_.set(kFrameInfoTimesLow + 4 * entry, now() & 0xFFFF'FFFF);
  registers_.set(kFrameInfoFrameNumbers + 4 * entry, frame << 16);
  send_command(kFrameInfoMessage | entry << 8);
}

void FrameController::send_event(u32 kind, u32 code, u32 value) {
  const u32 entry = std::exchange(next_event_, (next_event_ + 1) % 32);
  registers_.set(kEventTimeHigh + 4 * entry, now() >> 32);
  registers_.set(kEventTimeLow + 4 * entry, now() & 0xFFFF'FFFF);
  registers_.set(kEventKinds + 4 * entry, kind | code << 8);
  registers_.set(kEventTimestamps + 4 * entry, value);
  send_command(kEventMessage | entry << 8);
}

void FrameController::send_log_line(std::string_view text, bool is_fatal, u32 offset) {
  const u32 words = static_cast<u32>(text.size() / 4 + 1);
  for (u32 i = 0; i < 4 * words; ++i)
    registers_.set(kLogTexts + 4 * offset + i, i < text.size() ? static_cast<u8>(text[i]) : 0, 1);
  send_command((is_fatal ? kFatalMessage : kLogLineMessage) | offset << 8 | words << 15);
}

void FrameController::send_command(u32 command) {
  if (!runs()) return;
  const u32 slot = std::exchange(next_slot_, (next_slot_ + 1) % 128);
  registers_.set(kFrameSlots + 4 * slot, command);
  outbox_.push_back(slot);
  registers_.set(kOutbox, 0);
  update_interrupt_lines();
}

void FrameController::update_interrupt_lines() {
  const u32 raised = kInboxHasSpaceBit | (outbox_.empty() ? 0 : kOutboxNotEmptyBit);
  registers_.set(kInterrupts, raised);
  chip_.interrupts.set_interrupt_line(chip::kDisplayControllerInterrupt, raised & word(kInterruptEnable));
}

}  // namespace soc
