// Noise or constants that a test adds to the measured values, or that replace the measured values.
#pragma once
#include "common/types.h"

struct HMX_test_value {
  enum Source : u32 { none, uniform_noise, gaussian_noise, constant };
  enum Operation : u32 { replace, add, multiply };

  Source source = none;
  Operation operation = replace;
  float value = 0;  // the constant, or the mean value of the noise
  union {
    u32 range = 0;  // range of uniform noise, with 16 fractional bits
    float sigma;
  };
};

float HMX_test_value_apply(const HMX_test_value& setting, float value);
s32 HMX_test_value_apply_fixed(const HMX_test_value& setting, s32 value);  // `value` has 16 fractional bits
