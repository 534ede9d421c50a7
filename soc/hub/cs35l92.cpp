#include "soc/hub/cs35l92.h"

namespace soc {
namespace {
enum Register : u32 {
  kIdentity = 0x0000,
  kGlobalEnable = 0x0400,
  kPowerUpSequenceStatus = 0x0430,
  kInterruptStatus = 0x1014,
  kInterruptMask = 0x1094,
  kBoostBypass = 0x2000,
  kChannels = 0x4400
};
constexpr u32 kGlobalAndBoostEnabledBits = 0x1F, kRunSequenceBit = 1 << 5, kSequenceDoneStatus = 1 << 6;
constexpr u32 kAudioPortMask = 0x4101, kChannelMasks[] = {0x02, 0xC4};
constexpr u32 kClockEvents = 3 << 4, kBoostFailureEvent = 1 << 21;
}  // namespace

Cs35l92::Cs35l92(ChipInterface& chip)
    : ChipWithRegisters({.address_bytes = 4, .value_bytes = 4}), chip_(chip) {
  reset();
}

void Cs35l92::reset() {
  before_change();
  registers_ = {{kIdentity, 0x0035'A920}, {kGlobalEnable, 0x1D}, {kInterruptMask, ~0u}};
  events_ = sequences_ = 0;
  has_boost_fault_ = false;
}

void Cs35l92::set_reset_released(bool released) {
  if (released == is_released_) return;
  before_change();
  if (released) reset();
  is_released_ = released;
  released_ = chip_.now();
}

// Counts each access once: reading a register also begins with a write, which sends the register's address.
bool Cs35l92::start(bool reading) {
  if (!reading) ++accesses_;
  const bool is_refused = accesses_ - 1 - first_refused_ < refused_;
  answers = !is_stuck && !is_refused && is_released_ && chip_.now() - released_ >= kStartupTime;
  return ChipWithRegisters::start(reading);
}

u32 Cs35l92::get(u32 number) const {
  const auto found = registers_.find(number);
  return found == registers_.end() ? 0 : found->second;
}

bool Cs35l92::is_playing(u32 channel) const {
  const u32 wanted = kAudioPortMask | kChannelMasks[channel];
  return is_released_ && !has_boost_fault_ &&
         (get(kGlobalEnable) & kGlobalAndBoostEnabledBits) == kGlobalAndBoostEnabledBits &&
         (get(kChannels) & wanted) == wanted;
}

void Cs35l92::raise(u32 events) {
  before_change();
  events_ |= events;
  has_boost_fault_ |= (events & kBoostFailureEvent) != 0;
  interrupt(events_ & ~get(kInterruptMask));
}

u32 Cs35l92::read_register(u32 number) {
  if (number == kInterruptStatus) return events_ | (has_clock ? kClockEvents : 0);
  if (number == kPowerUpSequenceStatus)
    return get(kGlobalEnable) & kRunSequenceBit && !is_sequence_stuck ? kSequenceDoneStatus : 0;
  return get(number);
}

void Cs35l92::write_register(u32 number, u32 value) {
  if (number == kGlobalEnable || number == kChannels || number == kBoostBypass) before_change();
  has_boost_fault_ &= number != kBoostBypass || value & 1;
  if (number == kGlobalEnable) sequences_ += (value & ~get(number) & kRunSequenceBit) != 0;
  if (number != kInterruptStatus) registers_[number] = value;
  if (number == kInterruptStatus) events_ &= ~value;
  interrupt(events_ & ~get(kInterruptMask));
}

}  // namespace soc
