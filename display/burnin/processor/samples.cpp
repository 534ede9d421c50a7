#include "display/burnin/processor/samples.h"

BicSamples::Range BicSamples::range() const {
  Range range{~0u, 0};
  for_each([&](u32 value) { range = {std::min(range.lowest, value), std::max(range.highest, value)}; });
  return range;
}

BicSamples::Thresholds BicSamples::count_up_to(const Thresholds& thresholds) const {
  Thresholds counts{};
  for_each([&](u32 value) {
    for (u32 i = 0; i < kThresholds; ++i) counts[i] += value <= thresholds[i];
  });
  return counts;
}

u32 bic_median_search(const BicSamples& samples, BicSamples::Range range, u64 target) {
  constexpr u32 kParts = BicSamples::kThresholds + 1;
  auto [low, high] = range;
  while (low < high) {
    const u64 span = std::max(high - low, kParts);
    BicSamples::Thresholds thresholds;
    for (u32 i = 0; i < thresholds.size(); ++i)
      thresholds[i] = static_cast<u32>(std::min<u64>(low + (i + 1) * span / kParts, ~0u));
    const auto counts = samples.count_up_to(thresholds);
    const auto reached = std::ranges::find_if(counts, [&](u32 count) { return count >= target; });
    const auto index = static_cast<std::size_t>(reached - counts.begin());
    if (index > 0) low = thresholds[index - 1];
    high = reached == counts.end() ? std::max(high, low + 1) : thresholds[index];
    if (high == low + 1) return high;
  }
  return low;
}
