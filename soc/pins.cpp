#include "soc/pins.h"

#include <algorithm>
#include <utility>

#include "common/fields.h"

namespace soc {
namespace {
constexpr u64 kPendingInterruptRegisters = 0x800, kGroupRegistersSize = 64;

union Pin {
  u32 word = 0;
  Bit32<0> level;
  Field32<1, 3> mode;
  Field32<5, 6> function;
  Field32<16, 18> group;
};
enum PinMode : u32 {
  kOutput = 1,
  kHighLevel = 2,
  kLowLevel = 3,
  kRisingEdge = 4,
  kFallingEdge = 5,
  kAnyEdge = 6,
  kPeripheral = 7
};

bool is_triggered(u32 mode, bool before, bool now) {
  switch (mode) {
    case kHighLevel: return now;
    case kLowLevel: return !now;
    case kRisingEdge: return !before && now;
    case kFallingEdge: return before && !now;
    case kAnyEdge: return before != now;
    default: return false;
  }
}
}  // namespace

bool Pins::level(u32 pin) const {
  const Pin state{static_cast<u32>(get(4 * u64{pin}))};
  if (state.mode == kOutput) return state.level;
  const auto driven = driven_.find(pin);
  return driven != driven_.end() && driven->second;
}

u32 Pins::function_of(u32 pin) const {
  const Pin state{static_cast<u32>(get(4 * u64{pin}))};
  return state.mode == kPeripheral ? +state.function : 0;
}

void Pins::drive(u32 pin, bool level_now) {
  const bool before = level(pin);
  driven_[pin] = level_now;
  handle_level_change(pin, before);
}

void Pins::handle_level_change(u32 pin, bool before) {
  const Pin state{static_cast<u32>(get(4 * u64{pin}))};
  const bool now = level(pin);
  if (now != before && on_change) on_change(pin, now);
  const auto notify = [&](auto& listeners) {
    const auto listener = listeners.find(pin);
    if (now != before && listener != listeners.end() && listener->second) listener->second(now);
  };
  if (state.mode == kOutput) notify(outputs_);
  if (state.mode == kPeripheral && state.function) notify(functions_);
  if (state.group < kGroupCount && is_triggered(state.mode, before, now))
    pending_[state.group][pin / 32] |= 1u << pin % 32;
  update_interrupt_lines();
}

u64 Pins::read(u64 offset, int width) {
  if (offset < kPendingInterruptRegisters)
    return (get(offset) & ~u64{1}) | level(static_cast<u32>(offset / 4));
  const u64 group = (offset - kPendingInterruptRegisters) / kGroupRegistersSize;
  return group < kGroupCount ? pending_[group][offset % kGroupRegistersSize / 4]
                             : RegisterStorage::read(offset, width);
}

void Pins::write(u64 offset, int width, u64 value) {
  const u64 group = (offset - kPendingInterruptRegisters) / kGroupRegistersSize;
  if (offset < kPendingInterruptRegisters) {
    const u32 pin = static_cast<u32>(offset / 4);
    const bool before = level(pin);
    RegisterStorage::write(offset, width, value);
    handle_level_change(pin, before);
  } else if (group < kGroupCount) {
    pending_[group][offset % kGroupRegistersSize / 4] &= ~static_cast<u32>(value);
    update_interrupt_lines();
  } else {
    RegisterStorage::write(offset, width, value);
  }
}

// Does not touch the lines of groups without pins, since other blocks can use them.
void Pins::update_interrupt_lines() {
  for (u32 group = 0; group < kGroupCount; ++group) {
    const bool level = std::ranges::any_of(pending_[group], [](u32 bank) { return bank != 0; });
    if (std::exchange(levels_[group], level) != level) chip_.set_interrupt_line(first_line_ + group, level);
  }
}

}  // namespace soc
