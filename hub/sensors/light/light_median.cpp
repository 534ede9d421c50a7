#include "hub/sensors/light/light_median.h"

#include <algorithm>

HMX_light_sample LightMedian::add(const HMX_light_sample& reading, u16 last_lux) {
  constexpr u32 kDim = 350, kJump = 150;
  if (last_lux <= kDim && reading.lux >= last_lux + kJump) std::fill_n(readings_.begin(), count_, reading);
  if (count_ < kReadingCount)
    readings_[count_++] = reading;
  else
    readings_[next_ % kReadingCount] = reading;
  ++next_;
  std::array<HMX_light_sample, kReadingCount> sorted = readings_;
  const auto end = sorted.begin() + count_;
  for (auto next = sorted.begin(); next != end; ++next)  // readings with equal lux keep their order
    std::rotate(std::upper_bound(sorted.begin(), next, *next,
                                 [](const auto& a, const auto& b) { return a.lux < b.lux; }),
                next, next + 1);
  return sorted[count_ / 2];
}
