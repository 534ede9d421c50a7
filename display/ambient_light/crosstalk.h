// Calculates how much light the display itself adds at the sensor: the light of several parts of the picture, each
// multiplied by its weight and by the brightness of the panel.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

struct CrosstalkModel {
  u32 count = 0;  // number of parts with a weight
  std::array<float, 6> weights{};
  u32 calibration_dbv = 0;  // brightness value of the panel when the weights were measured

  // Returns how much light of the display reaches the sensor. `sums` are those of a FrameLightSums, so each includes the
  // previous ones; if one is smaller than the previous one, the result is 0. `brightness` is the panel's brightness
  // relative to that during the calibration.
  float estimate_crosstalk(std::span<const u32> sums, float brightness) const;
};
