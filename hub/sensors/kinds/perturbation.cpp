#include "hub/sensors/kinds/perturbation.h"

#include <cstdlib>

#include "hub/framework/random.h"
#include "hub/sensors/samples.h"

namespace {
float generate_value(const HMX_test_value& setting) {
  switch (setting.source) {
    case HMX_test_value::uniform_noise: {
      if (!setting.range) return 0;
      const s64 random = std::abs(s64{static_cast<s32>(HMX_lcg_next())}) % setting.range - setting.range / 2;
      return static_cast<float>(random) / 65536 + setting.value;
    }
    case HMX_test_value::gaussian_noise: return HMX_random_gaussian(setting.value, setting.sigma);
    case HMX_test_value::constant: return setting.value;
    default: return 0;
  }
}
}  // namespace

float HMX_test_value_apply(const HMX_test_value& setting, float value) {
  if (setting.source == HMX_test_value::none) return value;
  const float test_value = generate_value(setting);
  switch (setting.operation) {
    case HMX_test_value::replace: return test_value;
    case HMX_test_value::add: return value + test_value;
    case HMX_test_value::multiply: return value * test_value;
    default: return value;
  }
}

s32 HMX_test_value_apply_fixed(const HMX_test_value& setting, s32 value) {
  if (setting.source == HMX_test_value::none) return value;
  return to_q16(HMX_test_value_apply(setting, from_q16(value)));
}
