// Gamma curves for a display whose brightness is scaled: sRGB for the dark end of the range, and a plain power function
// above it.
#pragma once
#include <array>

#include "common/types.h"
#include "display/colour/transfer_curve.h"

struct GammaScaleState {
  // Name of the curve's provider, if the provider also decides when the curve is written to the hardware.
  const char* name = nullptr;
  s32 numerator = 1, denominator = 1;  // the brightness relative to the usual one
  bool is_scaled = false;              // otherwise the scale is 1 / `factor`
  float factor = 1;                    // 1 / `factor` is the highest scale
};

TransferCurve scaled_gamma(const GammaScaleState& state);

// The light of each of 256 signals, and the weight of each colour. Used to weight the statistics of signals.
struct DegammaTable {
  std::array<float, 3> scale;
  std::array<double, 256> light;
};
DegammaTable build_degamma_table(const std::array<float, 3>& scale, bool is_linear);
