#include "hub/motion/elevation/climb_rates.h"

void ClimbRateHistory::add(float altitude) {
  constexpr float kPerSecond = 3;
  if (!altitudes_.count()) {
    for (u32 i = 0; i < kAltitudes; ++i) altitudes_.push(altitude);
    for (u32 i = 0; i < rates_.capacity(); ++i) rates_.push(0);
  }
  altitudes_.push(altitude);
  float slopes[kSlopes];
  u32 count = 0;
  for (u32 i = 0; i < kAltitudes; ++i)
    for (u32 j = i + 1; j < kAltitudes; ++j)
      slopes[count++] = (altitudes_.at(j) - altitudes_.at(i)) / static_cast<float>(j - i);
  rates_.push(kPerSecond * std::fabs(nth_smallest(slopes, kSlopes / 2)));
}
