// Gamma curves of a display whose brightness is scaled: sRGB for the part of the light that it has lost, and a plain power for
// the rest.
#pragma once
#include <array>

#include "common/types.h"
#include "display/colour/transfer_curve.h"

struct GammaScaleState {
  const char* name = nullptr;  // of who gives a block this curve, if he also says when the hardware gets it
  s32 numerator = 1, denominator = 1;  // how much brighter than usual
  bool is_scaled = false;              // otherwise the ratio does not count
  float factor = 1;                    // the brightest that there is
};

TransferCurve scaled_gamma(const GammaScaleState& state);

// The light of each of 256 signals, and how much that of each colour counts; what statistics of signals are weighed with.
struct DegammaTable {
  std::array<float, 3> scale;
  std::array<double, 256> light;
};
DegammaTable build_degamma_table(const std::array<float, 3>& scale, bool is_linear);
