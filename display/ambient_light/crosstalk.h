// How much of the light at the sensor is the display's own: the light that parts of the picture give off, each by its
// weight, as bright as the panel is.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct Crosstalk {
  u32 count = 0;  // of the parts that have a weight
  std::array<float, 6> weights{};
  u32 calibration_dbv = 0;  // the panel's value when they were measured

  // With the panel's brightness as a multiple of that one. 0 if the sums make no sense.
  float estimate(std::span<const u32> sums, float brightness) const;
};
