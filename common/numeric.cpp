#include "common/numeric.h"

#include <cmath>
#include <limits>

void biquad_cascade_reset(biquad_cascade* cascade) {
  for (s32 i = 0; i < 2 * cascade->sections; ++i) cascade->state[i] = 0;
}

void biquad_cascade_run(biquad_cascade* cascade, const float* input, float* output, s32 count, float gain) {
  for (s32 section = 0; section < cascade->sections; ++section) {
    const float* const c = cascade->coefficients + 5 * section;
    const float b0 = c[0], b1 = c[1], b2 = c[2], a1 = c[3], a2 = c[4];
    float* const state = cascade->state + 2 * section;
    float s1 = state[0], s2 = state[1];
    for (s32 i = 0; i < count; ++i) {
      const float x = input[i], y = s1 + b0 * x;
      output[i] = y * gain;
      s1 = s2 + (b1 * x - a1 * y);
      s2 = b2 * x - a2 * y;
    }
    state[0] = s1;
    state[1] = s2;
    input = output;
  }
}

s32 float_to_q_sat(s32 fraction_bits, float value) {
  constexpr float kLimit = 2147483648.f;
  const float scale = static_cast<float>(static_cast<s32>(1u << (fraction_bits & 31)));
  const float rounded = static_cast<float>(std::floor(scale * value + 0.5));
  if (rounded >= kLimit) return std::numeric_limits<s32>::max();
  if (rounded < -kLimit) return std::numeric_limits<s32>::min();
  return rounded == rounded ? static_cast<s32>(rounded) : 0;
}

u32 float_to_uq_sat(s32 fraction_bits, float value) {
  const float scaled = value * static_cast<float>(1u << (fraction_bits & 31));
  if (!(scaled > 0)) return 0;
  return scaled < 4294967296.f ? static_cast<u32>(scaled) : std::numeric_limits<u32>::max();
}

float median_f32(float* values, s32 count) {
  if (!values || count < 1) return std::numeric_limits<float>::quiet_NaN();
  for (s32 i = 1; i < count; ++i) {
    const float value = values[i];
    s32 at = i;
    for (; at > 0 && !(values[at - 1] <= value); --at) values[at] = values[at - 1];
    values[at] = value;
  }
  const float upper = values[count / 2];
  return count % 2 ? upper : (values[count / 2 - 1] + upper) * 0.5f;
}
