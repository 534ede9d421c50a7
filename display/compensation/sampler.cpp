#include "display/compensation/sampler.h"

#include <cmath>
#include <optional>
#include <utility>

namespace {
constexpr u32 kLastHardwareEntryIndex = GainSampler::kEntryCount - 1;
constexpr u32 to_fixed_13_19(u32 gain) { return gain << 3; }

template <typename KeyPositionPair>
s32 interpolate(std::span<const KeyPositionPair> points, s32 KeyPositionPair::*from, s32 KeyPositionPair::*to,
                s32 value) {
  if (points.empty()) return value;
  u32 next = 1;
  while (next + 1 < points.size() && points[next].*from < value) ++next;
  const KeyPositionPair &low = points[next - 1], &high = points[next];
  if (value <= low.*from) return low.*to;
  if (value >= high.*from) return high.*to;
  const double part =
      (static_cast<double>(value) - low.*from) / (static_cast<double>(high.*from) - low.*from);
  return static_cast<s32>(low.*to + std::lround(part * (static_cast<double>(high.*to) - low.*to)));
}
}  // namespace

// Assigns each key of the compensator's table, such as a temperature, to the nearest of the hardware's 17 entries. If
// two keys are nearest to the same entry, one of them is moved to the next free one.
void GainSampler::map_keys_to_entries(std::span<const s32> keys) {
  points_.clear();
  if (keys.size() < 2 || keys.size() > kEntryCount || keys.front() == keys.back()) return;
  std::array<std::optional<s32>, kEntryCount> places;
  const double scale = kLastHardwareEntryIndex / (static_cast<double>(keys.back()) - keys.front());
  for (const s32 key : keys) {
    const auto place = static_cast<u32>(std::lround(scale * (static_cast<double>(key) - keys.front())));
    if (!places[place])
      places[place] = key;
    else if (place < kLastHardwareEntryIndex && !places[place + 1])
      places[place + 1] = key;
    else if (place > 0 && !places[place - 1])
      places[place - 1] = std::exchange(places[place], key);
    else
      return;
  }
  for (u32 i = 0; i < kEntryCount; ++i)
    if (places[i]) points_.push_back({*places[i], static_cast<s32>(i * step_)});
}

s32 GainSampler::position_to_table_key(s32 position) const {
  return interpolate(std::span(points_), &KeyPositionPair::position, &KeyPositionPair::key, position);
}
s32 GainSampler::table_key_to_position(s32 key) const {
  return interpolate(std::span(points_), &KeyPositionPair::key, &KeyPositionPair::position, key);
}

GainSampler::Words GainSampler::sample(const CompensationTable& table) {
  map_keys_to_entries(table.keys());
  Words words;
  for (u32 i = 0; i < kEntryCount; ++i) {
    const ColourGains gains = table.lookup_interpolated(position_to_table_key(static_cast<s32>(i * step_)));
    for (u32 colour = 0; colour < 3; ++colour)
      words[colour * kEntryCount + i] = to_fixed_13_19(gains[colour]);
  }
  return words;
}
