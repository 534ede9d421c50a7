#include "display/colour/gamma_scale.h"

#include <algorithm>

#include "display/colour/transfer_functions.h"

TransferCurve scaled_gamma(const GammaScaleState& state) {
  const float ratio = static_cast<float>(state.numerator) / static_cast<float>(state.denominator);
  const float max = 1 / state.factor;
  const float scale = state.is_scaled ? std::min(std::max(ratio, 1.0f), max) : max;
  return srgb_with_linear_toe(scale);
}

DegammaTable build_degamma_table(const std::array<float, 3>& scale, bool is_linear) {
  DegammaTable table{.scale = scale, .light = {}};
  for (u32 i = 0; i < table.light.size(); ++i) {
    const double signal = i / 255.0;
    table.light[i] = is_linear ? signal : srgb_decode(signal);
  }
  return table;
}
