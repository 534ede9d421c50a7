#include "hub/audio/drivers/clocks.h"

#include <algorithm>
#include <bit>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/failure.h"
#include "hub/framework/sleep.h"

namespace {
constexpr u32 shift_into_field(u32 mask, u32 value) { return value << std::countr_zero(mask) & mask; }
constexpr u32 extract_field(u32 mask, u32 word) { return (word & mask) >> std::countr_zero(mask); }
constexpr u32 divide_rounded(u32 value, u32 divisor) {
  return static_cast<u32>(static_cast<float>(value) / static_cast<float>(divisor) + 0.5);
}
}  // namespace

IoStatus ClockBlock::change(u32 mask, u32 bits) const {
  registers().changeRegBits(0, mask, bits);
  return descriptor_.kind.pending ? registers().pollForValue(0, descriptor_.kind.pending, 0) : IoStatus::ok;
}

IoStatus ClockBlock::set_level(u32 level) const {
  if (level != descriptor_.kind.on)
    finish_register_accesses();  // writes to the block's devices must not arrive after this change
  if (const IoStatus status = change(descriptor_.kind.on, level); status != IoStatus::ok) return status;
  const u32 reached = descriptor_.kind.reached;
  return reached ? registers().pollForValue(0, reached, shift_into_field(reached, level)) : IoStatus::ok;
}

// Switches the parent on before the block and off after it. If switching the block off fails, it is repeated once. After
// a failure, the block's users are the same as before, so its previous level is requested again.
IoStatus ClockBlock::switch_block_and_parent(u32 off, u32 on_level, bool on) {
  return switch_parts_in_order(2, on, [&](u64 step, bool on) {
    if (!step)
      return descriptor_.parent == ClockBlockId::none ? IoStatus::ok : ::enable(descriptor_.parent, on);
    if (off == on_level) return IoStatus::ok;
    IoStatus status = set_level(on ? on_level : off);
    if (status != IoStatus::ok && !on) status = set_level(off);
    if (status != IoStatus::ok) registers().changeRegBits(0, descriptor_.kind.on, on ? off : on_level);
    return status;
  });
}

// Oscillators are switched on when they are initialized, and stay on.
IoStatus ClockBlock::perform_init() { return descriptor_.kind.type == 'osc ' ? enable(true) : IoStatus::ok; }

IoStatus ClockBlock::switch_off_if_unused() {
  const LockGuard guard(audio_drivers_lock);
  const u32 on = descriptor_.kind.on;
  return on && !isClockOn() && registers().readReg(0) & on ? set_level(0) : IoStatus::ok;
}

IoStatus ClockBlock::perform_enable(bool on) {
  return switch_block_and_parent(clock_users_ ? descriptor_.kind.clocked : 0, descriptor_.kind.on, on);
}

IoStatus ClockBlock::clockEnable(bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (!descriptor_.kind.clocked) return IoStatus::unsupported;
  return clock_users_.modifyRefCountAndCb(on, [this](bool on) {
    return switch_block_and_parent(0, isEnabled() ? 0 : descriptor_.kind.clocked, on);
  });
}

IoStatus ClockBlock::perform_reset() {
  const u32 reset = descriptor_.kind.reset;
  if (!reset) return IoStatus::ok;
  const bool had_power = isEnabled();
  if (!had_power)
    if (const IoStatus status = enable(true); status != IoStatus::ok) return status;
  registers().changeRegBits(0, reset, reset);
  HMX_sleep_us(1);
  registers().changeRegBits(0, reset, 0);
  return had_power ? IoStatus::ok : enable(false);
}

IoStatus ClockBlock::find_input(const ClockBlockSetting& setting, u32& selector) const {
  const bool has_ratios = descriptor_.kind.ungated;
  const auto delivers = [&](const ClockInput& input) {
    u32 frequency = 0;
    if (input.source != setting.source || !has_ratios) return input.source == setting.source;
    return setting.frequency && clock_block(input.source).getFrequency(frequency) == IoStatus::ok &&
           u64{frequency} * input.multiplier == u64{setting.frequency} * input.divisor;
  };
  const auto input = std::ranges::find_if(descriptor_.inputs, delivers);
  selector = static_cast<u32>(input - descriptor_.inputs.begin());
  return input == descriptor_.inputs.end() ? IoStatus::not_found : IoStatus::ok;
}

IoStatus ClockBlock::find_divider(u32 frequency, u32& divider) const {
  const ClockInput& input = descriptor_.inputs[0];
  u32 source = 0;
  if (!frequency) return IoStatus::bad_argument;
  if (const IoStatus status = clock_block(input.source).getFrequency(source); status != IoStatus::ok)
    return status;
  divider = divide_rounded(source * input.multiplier, frequency * input.divisor);
  return frequency > source || divider > descriptor_.kind.divider ? IoStatus::unsupported : IoStatus::ok;
}

bool ClockBlock::is_valid(const ClockBlockSetting& setting) const {
  u32 found = 0;
  if (!descriptor_.kind.divider) return find_input(setting, found) == IoStatus::ok;
  return setting.source == descriptor_.inputs[0].source &&
         find_divider(setting.frequency, found) == IoStatus::ok;
}

IoStatus ClockBlock::perform_configure() {
  const ClockBlockKind& kind = descriptor_.kind;
  u32 found = 0;
  if (kind.divider) {
    const IoStatus status = find_divider(settings_.frequency, found);
    return status == IoStatus::ok ? change(kind.divider, found) : status;
  }
  if (const IoStatus status = find_input(settings_, found); status != IoStatus::ok)
    return log_driver_failure(FailureKind::call, "_findMuxInputForConfig(config, input)", status);
  const IoStatus status = change(kind.selector, shift_into_field(kind.selector, found));
  if (status != IoStatus::ok || !kind.ungated) return status;
  return change(kind.ungated, settings_.is_gated ? 0 : kind.ungated);
}

IoStatus ClockBlock::read_input(const ClockInput*& input, u32& divider) const {
  const u32 word = registers().readReg(0), selector = descriptor_.kind.selector;
  divider = descriptor_.kind.divider ? extract_field(descriptor_.kind.divider, word) : 1;
  const u32 selected = selector ? extract_field(selector, word) : 0;
  if (selected >= descriptor_.inputs.size()) return IoStatus::not_found;
  input = &descriptor_.inputs[selected];
  return IoStatus::ok;
}

IoStatus ClockBlock::getFrequency(u32& frequency) const {
  const LockGuard guard(audio_drivers_lock);
  if (descriptor_.kind.type == 'osc ') {
    frequency = descriptor_.offset;
    return IoStatus::ok;
  }
  const ClockInput* input = nullptr;
  u32 divider = 0, source = 0;
  IoStatus status = read_input(input, divider);
  if (status == IoStatus::ok && !divider) status = IoStatus::unsupported;
  if (status == IoStatus::ok) status = clock_block(input->source).getFrequency(source);
  if (status == IoStatus::ok)
    frequency = divide_rounded(source * input->multiplier, input->divisor * divider);
  return status;
}

IoStatus ClockBlock::getSource(ClockBlockId& source) const {
  const LockGuard guard(audio_drivers_lock);
  if (descriptor_.kind.type == 'osc ') return IoStatus::no_device;
  const ClockInput* input = nullptr;
  u32 divider = 0;
  const IoStatus status = read_input(input, divider);
  if (status != IoStatus::ok) return status;
  source = input->source;
  return divider ? IoStatus::ok : IoStatus::no_mapping;
}

// Switches each block off before the blocks that supply it.
void switch_off_unused_clock_blocks() {
  const std::span blocks = clock_blocks(ClockBlockId::xi0, ClockBlockId::pclk);
  for (u64 i = blocks.size(); i-- > 0;) ignore(blocks[i].switch_off_if_unused());
}

IoStatus enable(std::span<const ClockBlockId> blocks, bool on) {
  return switch_parts_in_order(blocks.size(), on, [&](u64 i, bool on) { return enable(blocks[i], on); });
}

IoStatus configure(std::span<const ClockSetup> setups) {
  for (const ClockSetup& setup : setups)
    if (const IoStatus status = configure(setup); status != IoStatus::ok) return status;
  return IoStatus::ok;
}
