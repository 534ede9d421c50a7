#include "hub/audio/drivers/clocks.h"

#include <algorithm>
#include <array>
#include <bit>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/use_count.h"
#include "hub/audio/failure.h"
#include "hub/framework/sleep.h"

namespace {
constinit std::array<UseCount, kBlocks> users{}, clock_users{};

UseCount& users_of(Block block) { return users[static_cast<u8>(block)]; }
UseCount& clock_users_of(Block block) { return clock_users[static_cast<u8>(block)]; }

constexpr u32 in_field(u32 mask, u32 value) { return value << std::countr_zero(mask) & mask; }
constexpr u32 from_field(u32 mask, u32 word) { return (word & mask) >> std::countr_zero(mask); }
constexpr u32 rounded(u64 value, u64 divisor) { return static_cast<u32>((value + divisor / 2) / divisor); }

IoStatus change(const BlockRecord& block, u32 mask, u32 bits) {
  change_bits(block.window, block.offset, mask, bits);
  return block.kind.pending ? wait_for_bits(block.window, block.offset, block.kind.pending, 0) : IoStatus::ok;
}

IoStatus set_level(const BlockRecord& block, u32 level) {
  if (const IoStatus status = change(block, block.kind.on, level); status != IoStatus::ok) return status;
  if (!block.kind.reached) return IoStatus::ok;
  return wait_for_bits(block.window, block.offset, block.kind.reached, in_field(block.kind.reached, level));
}

struct Levels {
  u32 off, on;
};
// Its parent goes on before it, and off after it.
IoStatus switch_block(const BlockRecord& block, Levels levels, bool on) {
  return enable_in_order(2, on, [&](u64 step, bool on) {
    if (!step) return block.parent == Block::none ? IoStatus::ok : enable(block.parent, on);
    const IoStatus status = set_level(block, on ? levels.on : levels.off);
    if (status != IoStatus::ok && on) change_bits(block.window, block.offset, block.kind.on, levels.off);
    return status;
  });
}

const ClockInput* input_of(const BlockRecord& clock, u32 word) {
  const u32 selector = clock.kind.selector ? from_field(clock.kind.selector, word) : 0;
  return selector < clock.inputs.size() ? &clock.inputs[selector] : nullptr;
}

const ClockInput* find_input(const ClockChoice& setting) {
  const BlockRecord& clock = record_of(setting.clock);
  const auto delivers = [&](const ClockInput& input) {
    return input.source == setting.source &&
           (!setting.frequency || clock.kind.divider ||
            u64{getFrequency(input.source)} * input.multiplier == u64{setting.frequency} * input.divisor);
  };
  const auto input = std::ranges::find_if(clock.inputs, delivers);
  return input == clock.inputs.end() ? nullptr : &*input;
}
}  // namespace

IoStatus enable(Block block, bool on) {
  const BlockRecord& record = record_of(block);
  const Levels levels{clock_users_of(block) ? record.kind.clocked : 0, record.kind.on};
  return users_of(block).modifyRefCount(
      on, [&](bool on) { return record.kind.on ? switch_block(record, levels, on) : IoStatus::ok; });
}

IoStatus clockEnable(Block domain, bool on) {
  const BlockRecord& record = record_of(domain);
  const u32 power = record.kind.on;
  if (!record.kind.clocked) return IoStatus::unsupported;
  const Levels levels = users_of(domain) ? Levels{power, power} : Levels{0, record.kind.clocked};
  return clock_users_of(domain).modifyRefCount(on, [&](bool on) { return switch_block(record, levels, on); });
}

bool isClockOn(Block domain) { return clock_users_of(domain) || users_of(domain); }

IoStatus reset(Block domain) {
  const BlockRecord& record = record_of(domain);
  if (!record.kind.reset) return IoStatus::unsupported;
  const bool had_power = users_of(domain);
  if (!had_power)
    if (const IoStatus status = enable(domain, true); status != IoStatus::ok) return status;
  change_bits(record.window, record.offset, record.kind.reset, record.kind.reset);
  HMX_sleep_us(1);
  change_bits(record.window, record.offset, record.kind.reset, 0);
  return had_power ? IoStatus::ok : enable(domain, false);
}

IoStatus enable(std::span<const Block> blocks, bool on) {
  return enable_in_order(blocks.size(), on, [&](u64 i, bool on) { return enable(blocks[i], on); });
}

bool isValidConfig(const ClockChoice& setting) { return find_input(setting); }

IoStatus configure(const ClockChoice& setting) {
  const BlockRecord& clock = record_of(setting.clock);
  const ClockInput* const input = find_input(setting);
  if (!input)
    return driver_failure(Failed::call, "_findMuxInputForConfig(config, input)", IoStatus::not_found);
  if (!clock.kind.divider) {
    const u32 selector = static_cast<u32>(input - clock.inputs.data());
    const IoStatus status = change(clock, clock.kind.selector, in_field(clock.kind.selector, selector));
    if (status != IoStatus::ok || !clock.kind.ungated) return status;
    return change(clock, clock.kind.ungated, setting.is_gated ? 0 : clock.kind.ungated);
  }
  if (!setting.frequency) return IoStatus::bad_argument;
  const u32 divider = rounded(u64{getFrequency(input->source)} * input->multiplier, setting.frequency);
  if (!divider || divider > clock.kind.divider) return IoStatus::unsupported;
  return change(clock, clock.kind.divider, divider);
}

IoStatus configure(std::span<const ClockChoice> settings) {
  for (const ClockChoice& setting : settings)
    if (const IoStatus status = configure(setting); status != IoStatus::ok) return status;
  return IoStatus::ok;
}

u32 getFrequency(Block block) {
  const BlockRecord& clock = record_of(block);
  if (clock.inputs.empty()) return clock.offset;
  const u32 word = read_word(clock.window, clock.offset);
  const u32 divider = clock.kind.divider ? from_field(clock.kind.divider, word) : 1;
  const ClockInput* input = input_of(clock, word);
  if (!input || !divider) return 0;
  return rounded(u64{getFrequency(input->source)} * input->multiplier, u64{input->divisor} * divider);
}

Block getSource(Block block) {
  const BlockRecord& clock = record_of(block);
  const ClockInput* input =
      clock.inputs.empty() ? nullptr : input_of(clock, read_word(clock.window, clock.offset));
  return input ? input->source : Block::none;
}
