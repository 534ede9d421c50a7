#include "display/burnin/processor/on_device.h"

#include <new>

#include "display/burnin/processor/map_encoder.h"

namespace {
constexpr u32 kChannelCount = 3, kGreenChannelIndex = 1;

// Adds increments to the history. An increment that would cause an overflow is ignored.
template <typename Increment>
void add_to_history(std::span<u32> history, const u8* bytes) {
  const auto* const increments = reinterpret_cast<const Increment*>(bytes);
  for (std::size_t i = 0; i < history.size(); ++i)
    if (const u32 sum = history[i] + increments[i]; sum >= history[i]) history[i] = sum;
}
}  // namespace

OnDeviceBicProcessor::BlockGrid OnDeviceBicProcessor::blocks(u32 channel, BicSubsampling scale) const {
  return {(config_.widths[channel] + scale.x - 1) / scale.x,
          (config_.heights[channel] + scale.y - 1) / scale.y};
}

u32 OnDeviceBicProcessor::history_bytes(BicSubsampling scale) const {
  u32 count = 0;
  for (u32 channel = 0; channel < kChannelCount; ++channel) count += blocks(channel, scale).count();
  return count * sizeof(u32);
}

BicSamples OnDeviceBicProcessor::samples(u32 channel) const {
  const u32 width = config_.widths[channel];
  return {history_[channel].get(), width, config_.heights[channel], width};
}

BicSamples OnDeviceBicProcessor::samples(u32 channel, const BicRegion& region) const {
  const u32 width = config_.widths[channel], half = width < config_.widths[kGreenChannelIndex] ? 2 : 1;
  const u32 left = region.left / half, right = region.right / half;
  return {&history_[channel][region.top * width + left], right - left + 1, region.bottom - region.top + 1,
          width};
}

bool OnDeviceBicProcessor::alloc_history() {
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const u64 count = u64{config_.widths[channel]} * config_.heights[channel];
    if (!count || count * sizeof(u32) > ~0u) return false;
    if (!history_[channel]) history_[channel].reset(new (std::nothrow) u32[count]());
    if (!history_[channel]) return false;
  }
  return true;
}

GXVStatus OnDeviceBicProcessor::run_init(const Command& command) {
  if (!alloc_history()) {
    await_history();  // without memory, no other command can run
    return GXV_NO_MEMORY;
  }
  if (!command.memory || !*command.memory) return GXV_OK;
  auto saved = std::span<const u32>(command.memory->as<u32>());
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    import_channel(channel, command.scale, saved);
    saved = saved.subspan(blocks(channel, command.scale).count());
  }
  return GXV_OK;
}

// Combines a saved history with the current one. A driver that has been restarted may send an older history, so the
// larger value of each sample counts.
void OnDeviceBicProcessor::import_channel(u32 channel, BicSubsampling scale, std::span<const u32> saved) {
  const u32 width = config_.widths[channel], across = blocks(channel, scale).width;
  u32* sample = history_[channel].get();
  for (u32 y = 0; y < config_.heights[channel]; ++y)
    for (u32 x = 0; x < width; ++x, ++sample)
      *sample = std::max(*sample, saved[y / scale.y * across + x / scale.x]);
}

void OnDeviceBicProcessor::export_channel(u32 channel, BicSubsampling scale, std::span<u32> saved) const {
  const auto [width, height, stride] =
      std::array{config_.widths[channel], config_.heights[channel], config_.widths[channel]};
  const u32* const history = history_[channel].get();
  const BlockGrid count = blocks(channel, scale);
  for (u32 by = 0; by < count.height; ++by)
    for (u32 bx = 0; bx < count.width; ++bx) {
      const u32 x = bx * scale.x, y = by * scale.y;
      const BicSamples block{history + y * stride + x, std::min<u32>(scale.x, width - x),
                             std::min<u32>(scale.y, height - y), stride};
      u64 sum = 0;
      block.for_each([&](u32 value) { sum += value; });
      saved[by * count.width + bx] = static_cast<u32>(sum / block.size());
    }
}

GXVStatus OnDeviceBicProcessor::run_update(const Command& command) {
  const auto& [memory, offsets] = *command.usage;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const std::span history(history_[channel].get(), samples(channel).size());
    const auto increments =
        memory.bytes().subspan(offsets[channel], history.size() * command.sample_bits / 8);
    if (command.sample_bits == 32)
      add_to_history<u32>(history, increments.data());
    else
      add_to_history<u16>(history, increments.data());
  }
  return GXV_OK;
}

BicResult OnDeviceBicProcessor::run_history_export(const Command& command) {
  auto saved = command.memory->as<u32>();
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    export_channel(channel, command.scale, saved);
    saved = saved.subspan(blocks(channel, command.scale).count());
  }
  return {.size = history_bytes(command.scale)};
}

BicResult OnDeviceBicProcessor::run_gain_calculation(const Command& command) {
  BicResult result;
  for (u32 channel = 0; channel < kChannelCount; ++channel) {
    const BicSamples history = samples(channel);
    const u32 highest = history.range().highest;
    const BicGainSampler sample_of(*params_, channel, highest);
    const u32* next = history.first;
    const auto& [table, data] = command.maps[channel];
    if (!bic_map_encode_channel(
            make_map_format({}), history.width, history.height, table, data,
            [&](u32, u32) { return sample_of(*next++); }, result.map_sizes[channel]))
      return {GXV_NO_MEMORY};
    result.highest_gains[channel] = bic_gain(*params_, highest, channel);
  }
  return result;
}

GXVStatus OnDeviceBicProcessor::create_bim_report(BimRecord& output) {
  const std::unique_ptr<u32[]> row(new (std::nothrow) u32[config_.widths[kGreenChannelIndex]]);
  if (!row) return GXV_NO_MEMORY;
  output.is_valid = 1;
  for (u32 channel = 0; channel < kChannelCount; ++channel)
    calculate_bim_statistics(*params_, samples(channel), channel,
                             {row.get(), config_.widths[kGreenChannelIndex]}, output.statistics);
  return GXV_OK;
}

GXVStatus OnDeviceBicProcessor::create_tbim_report(TbimRecord& output) {
  if (regions_.empty()) return GXV_UNSUPPORTED;
  output = {
      .version = TbimRecord::kVersion,
      .region_count = static_cast<u32>(std::min<std::size_t>(regions_.size(), TbimRecord::kMaxRegions))};
  for (u32 channel = 0; channel < kChannelCount; ++channel)
    for (u32 i = 0; i < output.region_count; ++i)
      output.losses[channel][i] = calculate_tbim_losses(*params_, samples(channel, regions_[i]));
  return GXV_OK;
}
