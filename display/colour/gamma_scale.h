// Gamma curves for a display whose brightness is scaled: sRGB for dark signals, and a plain power function for brighter
// ones.
#pragma once
#include <array>

#include "common/types.h"
#include "display/colour/transfer_curve.h"

struct GammaScaleState {
  // Name of the curve's provider. If it is set, the colour blocks do not write the curve with the next frame, but when
  // the provider calls `flush_gamma`.
  const char* name = nullptr;
  s32 numerator = 1, denominator = 1;  // the requested scale of the curve, as a fraction
  // If true, the curve has the requested scale, limited to the range from 1 to 1 / `factor`. If false, its scale is
  // always 1 / `factor`.
  bool is_scaled = false;
  float factor = 1;  // 1 / `factor` is the highest scale
};

TransferCurve scaled_gamma(const GammaScaleState& state);

// The light of each 8-bit pixel value, and the weight of each colour. Used to calculate the light of a picture from its
// histogram.
struct DegammaTable {
  std::array<float, 3> scale;
  std::array<double, 256> light;
};
DegammaTable build_degamma_table(const std::array<float, 3>& scale, bool is_linear);
