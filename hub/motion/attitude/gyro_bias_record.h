// By how much the gyroscope errs, as it is estimated.
#pragma once
#include "hub/motion/maths/vector.h"

struct GyroBiasRecord {
  Vector3 bias;         // radians a second, to be taken away
  Vector3 dynamic;      // its part that was measured; the rest follows from the temperature
  Vector3 variance;     // of the measured part
  Vector3 uncertainty;  // degrees a second
  Vector3 gravity;      // a unit vector in the device's frame
  float temperature;    // degrees Celsius
  u8 coexistence;       // what disturbs the estimation
  u8 is_ready, has_converged, is_fixed, is_worst_case;
  u8 ignores_dynamic;  // the bias is that of the temperature alone
  u8 is_updated;
};
static_assert(sizeof(GyroBiasRecord) == 72);
