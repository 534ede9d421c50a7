// Filters, medians and fixed-point conversions for sample data.
#pragma once
#include "common/types.h"

// A cascade of second-order sections in transposed direct form II. Each section has the coefficients b0, b1, b2, a1,
// a2, of which a1 and a2 are subtracted, and two state values.
struct biquad_cascade {
  u32 reserved;
  s32 sections;
  const float* coefficients;
  float* state;
};
void biquad_cascade_reset(biquad_cascade* cascade);
// Multiplies the output of every section by `gain`. `output` may be the same array as `input`.
void biquad_cascade_run(biquad_cascade* cascade, const float* input, float* output, s32 count, float gain);

s32 float_to_q_sat(s32 fraction_bits, float value);  // rounds and saturates
u32 float_to_uq_sat(s32 fraction_bits,
                    float value);            // truncates and saturates; 0 for negative values and NaN
float median_f32(float* values, s32 count);  // sorts the values

template <s32 kSections>
class Biquads {
 public:
  explicit constexpr Biquads(const float (&coefficients)[5 * kSections]) : coefficients_(coefficients) {}

  void reset() {
    for (float& word : state_) word = 0;
  }
  float step(float value) {
    biquad_cascade cascade{0, kSections, coefficients_, state_};
    biquad_cascade_run(&cascade, &value, &value, 1, 1);
    return value;
  }

 private:
  const float* coefficients_;
  float state_[2 * kSections] = {};
};
