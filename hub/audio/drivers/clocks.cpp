#include "hub/audio/drivers/clocks.h"

#include <algorithm>
#include <array>
#include <bit>

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/drivers/use_count.h"

namespace {
constinit std::array<UseCount, kBlocks> users{};

constexpr u32 in_field(u32 mask, u32 value) { return value << std::countr_zero(mask) & mask; }
constexpr u32 from_field(u32 mask, u32 word) { return (word & mask) >> std::countr_zero(mask); }
constexpr u32 rounded(u64 value, u64 divisor) { return static_cast<u32>((value + divisor / 2) / divisor); }

IoStatus change(const BlockRecord& block, u32 mask, u32 bits) {
  change_bits(block.window, block.offset, mask, bits);
  return block.kind.pending ? wait_for_bits(block.window, block.offset, block.kind.pending, 0) : IoStatus::ok;
}

IoStatus switch_block(const BlockRecord& block, bool on) {
  const u32 level = on ? block.kind.on : 0;
  if (const IoStatus status = change(block, block.kind.on, level); status != IoStatus::ok) return status;
  if (!block.kind.reached) return IoStatus::ok;
  return wait_for_bits(block.window, block.offset, block.kind.reached, in_field(block.kind.reached, level));
}
}  // namespace

IoStatus enable(Block block, bool on) {
  const BlockRecord& record = record_of(block);
  return users[static_cast<u8>(block)].modifyRefCount(on, [&](bool on) {
    if (!record.kind.on) return IoStatus::ok;
    const bool has_parent = record.parent != Block::none;
    if (on && has_parent)
      if (const IoStatus status = enable(record.parent, true); status != IoStatus::ok) return status;
    const IoStatus status = switch_block(record, on);
    const bool is_on = on == (status == IoStatus::ok);
    if (!is_on && has_parent) ignore(enable(record.parent, false));
    return status;
  });
}

IoStatus enable(std::span<const Block> blocks, bool on) {
  return enable_in_order(blocks.size(), on, [&](u64 i, bool on) { return enable(blocks[i], on); });
}

IoStatus configure(const ClockChoice& setting) {
  const BlockRecord& clock = record_of(setting.clock);
  const auto delivers = [&](const ClockInput& input) {
    return input.source == setting.source &&
           (!setting.frequency || clock.kind.divider ||
            rounded(u64{getFrequency(input.source)} * input.multiplier, setting.frequency) == input.divisor);
  };
  const auto input = std::ranges::find_if(clock.inputs, delivers);
  if (input == clock.inputs.end()) return IoStatus::not_found;
  if (!clock.kind.divider)
    return change(clock, clock.kind.selector,
                  in_field(clock.kind.selector, static_cast<u32>(input - clock.inputs.begin())));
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
  const u32 word = read_register32(window_of(clock.window).base + clock.offset);
  const u32 selector = clock.kind.selector ? from_field(clock.kind.selector, word) : 0;
  const u32 divider = clock.kind.divider ? from_field(clock.kind.divider, word) : 1;
  if (selector >= clock.inputs.size() || !divider) return 0;
  const ClockInput& input = clock.inputs[selector];
  return rounded(u64{getFrequency(input.source)} * input.multiplier, u64{input.divisor} * divider);
}
