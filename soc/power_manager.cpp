#include "soc/power_manager.h"

#include <algorithm>
#include <stdexcept>

#include "soc/core/hex.h"

namespace soc {
namespace {

constexpr u64 kConfigurationBusyBit = 1u << 30, kClockEnabledBit = 1u << 31;
constexpr u32 kPoweredLevel = 15;  // at lower levels, the device only has a clock, or nothing

bool contains(const std::vector<PowerManager::RegisterRange>& ranges, u64 offset) {
  return std::ranges::any_of(ranges,
                             [&](auto& range) { return offset >= range.first && offset <= range.last; });
}

}  // namespace

PowerManager::PowerManager(std::vector<RegisterRange> power_states, std::vector<RegisterRange> configurations)
    : power_states_(std::move(power_states)), configurations_(std::move(configurations)) {}

void PowerManager::connect(u64 offset, std::function<void()> on_power_off,
                           std::function<void()> on_power_on) {
  blocks_[offset].push_back({std::move(on_power_off), std::move(on_power_on)});
}

u64 PowerManager::read(u64 offset, int width) {
  const bool is_busy = held_.contains(offset) && !contains(power_states_, offset);
  return RegisterStorage::read(offset, width) | (is_busy ? kConfigurationBusyBit : 0);
}

void PowerManager::write(u64 offset, int width, u64 value) {
  const PowerState before{static_cast<u32>(get(offset))};
  RegisterStorage::write(offset, width, value);
  if (contains(power_states_, offset)) {
    PowerState state{static_cast<u32>(value)};
    state.actual = held_.contains(offset) || delay ? +before.actual : +state.target;
    state.events = before.events & ~state.events;
    state.busy = 0;
    change_state(offset, before, state);
    if (delay && state.target != state.actual) delay(offset, [this, offset] { follow_register(offset); });
  } else if (contains(configurations_, offset)) {
    set(offset, value & ~kConfigurationBusyBit);
  }
}

void PowerManager::change_state(u64 offset, PowerState before, PowerState now) {
  set(offset, now.word);
  check_parents();
  const bool worked = before.actual && !before.reset, works = now.actual && !now.reset;
  if (worked == works) return;
  for (const Block& block : blocks_[offset]) (works ? block.on_power_on : block.on_power_off)();
}

void PowerManager::follow_register(u64 offset) {
  if (held_.contains(offset)) return;
  const PowerState before{static_cast<u32>(get(offset))};
  PowerState now = before;
  now.actual = +now.target;
  change_state(offset, before, now);
}

bool PowerManager::is_on(u64 offset) const { return PowerState{static_cast<u32>(get(offset))}.actual != 0; }

void PowerManager::check_power_on(u64 offset, u64 clock) const {
  const PowerState state{static_cast<u32>(get(offset))};
  const auto fail = [](const char* what, u64 register_offset) {
    throw std::runtime_error(what + hex(register_offset) + " of the power manager");
  };
  if (state.actual != kPoweredLevel) fail("a register without power is used; see the power state ", offset);
  if (state.reset) fail("a register of a device in reset is used; see the power state ", offset);
  if (clock && !(get(clock) & kClockEnabledBit))
    fail("a register without clock is used; see the clock ", clock);
}

void PowerManager::check_parents() const {
  for (const auto& [child, parent] : parents)
    if (is_on(child) && !is_on(parent))
      throw std::runtime_error("the device of the power state " + hex(child) +
                               " is on while its parent is off: " + hex(parent));
}

void PowerManager::hold(u64 offset, bool on) {
  if (on) {
    held_.insert(offset);
    return;
  }
  held_.erase(offset);
  if (!contains(power_states_, offset)) {
    set(offset, get(offset) & ~kConfigurationBusyBit);
    return;
  }
  PowerState state{static_cast<u32>(get(offset))};
  state.events = 0;
  write(offset, sizeof state, state.word);
}

void PowerManager::raise_events(u64 offset, u32 events) {
  PowerState state{static_cast<u32>(get(offset))};
  state.events = state.events | events;
  set(offset, state.word);
}

}  // namespace soc
