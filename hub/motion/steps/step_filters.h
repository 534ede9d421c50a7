// Low-pass filters for steps at different cadences.
#pragma once
#include <array>

#include "common/types.h"

// A symmetric low-pass filter for samples at 50 Hz. Only the first half of its coefficients is stored.
// tools/make_step_filters generates them.
struct StepLowPass {
  static constexpr u32 kTaps = 64;

  float edge;  // in Hz
  std::array<float, kTaps / 2> taps;
};
extern const std::array<StepLowPass, 5> kStepLowPasses;
