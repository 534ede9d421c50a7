#include "hub/motion/elevation/climb_rates.h"

void ClimbRateHistory::add(float altitude) {
  constexpr float kPerSecond = 3;
  if (!altitudes_.count()) {
    for (u32 i = 0; i < kAltitudeCount; ++i) altitudes_.push(altitude);
    for (u32 i = 0; i < rates_.capacity(); ++i) rates_.push(0);
  }
  altitudes_.push(altitude);
  float slopes[kSlopeCount];
  u32 count = 0;
  for (u32 i = 0; i < kAltitudeCount; ++i)
    for (u32 j = i + 1; j < kAltitudeCount; ++j)
      slopes[count++] = (altitudes_.at(j) - altitudes_.at(i)) / static_cast<float>(j - i);
  rates_.push(kPerSecond * std::fabs(nth_smallest(slopes, kSlopeCount / 2)));
}
