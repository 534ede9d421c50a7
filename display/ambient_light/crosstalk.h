// Calculates how much light the display itself adds at the sensor: the light of several parts of the picture, each
// multiplied by its weight and by the brightness of the panel.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct Crosstalk {
  u32 count = 0;  // number of parts with a weight
  std::array<float, 6> weights{};
  u32 calibration_dbv = 0;  // brightness value of the panel when the weights were measured

  // `brightness` is the panel's brightness relative to that during the calibration. Returns 0 if the sums are not
  // valid.
  float estimate(std::span<const u32> sums, float brightness) const;
};
