#include "display/burnin/processor/samples.h"

#include <algorithm>
#include <bit>
#include <vector>

BicSamples::Range BicSamples::range() const {
  Range range{~0u, 0};
  for_each([&](u32 value) { range = {std::min(range.lowest, value), std::max(range.highest, value)}; });
  return range;
}

// Each pass divides the range into parts, counts the samples in each part, and continues with the part that contains
// the median.
u32 bic_median_search(const BicSamples& samples, BicSamples::Range range, u64 target) {
  constexpr u32 kPartBits = 10;
  std::vector<u32> counts(1 << kPartBits);
  auto [low, high] = range;
  while (low < high) {
    const u32 bits = static_cast<u32>(std::bit_width(high - low));
    const u32 shift = bits > kPartBits ? bits - kPartBits : 0;
    std::ranges::fill(counts, 0);
    samples.for_each([&, low = low, high = high](u32 value) {
      if (value >= low && value <= high) ++counts[(value - low) >> shift];
    });
    u32 part = 0;
    while (target > counts[part]) target -= counts[part++];
    low += part << shift;
    high = std::min(high, low + (1u << shift) - 1);
  }
  return low;
}
