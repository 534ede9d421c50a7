// Low-pass filters for steps at different cadences.
#pragma once
#include <array>

#include "common/types.h"

// Symmetric, for samples at 50 Hz; the first half is given. tools/make_step_filters writes them.
struct StepLowPass {
  static constexpr u32 kTaps = 64;

  float edge;  // Hz
  std::array<float, kTaps / 2> taps;
};
extern const std::array<StepLowPass, 5> kStepLowPasses;
