#include "display/blocks/dimming/luma_curve.h"

#include <cmath>

LumaCurve luma_curve(float gamma) {
  constexpr u32 kSteps = 32, kOctaves = 7;
  LumaCurve curve;
  // Each octave is as wide as the value at which it starts. The first one starts at 0 and is as wide as the second one.
  float from = 0, step = 0x1p-11f;
  for (u32 octave = 0; octave < kOctaves; ++octave) {
    for (u32 i = 0; i < kSteps; ++i) {
      const float light = from + static_cast<float>(i) * step;
      curve[octave * kSteps + i] = static_cast<u32>(double{std::pow(light, 1 / gamma) * 0x1p18f} + 0.5);
    }
    from += kSteps * step;
    step = from / kSteps;
  }
  curve.back() = 1 << 18;
  return curve;
}
