// Filters, medians and fixed-point numbers for whoever works on samples.
#pragma once
#include "common/types.h"

// Second-order sections one after the other, in transposed direct form II. Coefficients are b0, b1, b2, a1, a2 for each
// section, of which the last two are subtracted; the state has two words for each.
struct biquad_cascade {
  u32 reserved;
  s32 sections;
  const float* coefficients;
  float* state;
};
void biquad_cascade_reset(biquad_cascade* cascade);
// The gain multiplies the output of every section. The output may be the input.
void biquad_cascade_run(biquad_cascade* cascade, const float* input, float* output, s32 count, float gain);

s32 float_to_q_sat(s32 fraction_bits, float value);  // rounded, and the nearest there is
u32 float_to_uq_sat(s32 fraction_bits,
                    float value);            // cut off instead of rounded; 0 if it is negative or no number
float median_f32(float* values, s32 count);  // sorts them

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
