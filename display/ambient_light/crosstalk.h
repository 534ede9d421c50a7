// How much of the light at the sensor is the display's own: the light that parts of the picture give off, each by its
// weight, at the present brightness.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct Crosstalk {
  u32 count = 0;  // of the parts that have a weight
  std::array<float, 6> weights{};
  float calibration_nits = 0;  // at which they were measured

  float estimate(std::span<const u32> sums, float nits) const;  // 0 if the sums make no sense
};
