// The estimated bias of the gyroscope.
#pragma once
#include "hub/motion/maths/vector.h"

struct GyroBiasRecord {
  Vector3 bias;         // in radians a second, to be subtracted from the rate
  Vector3 dynamic;      // the measured part of the bias; the rest of the bias depends on the temperature
  Vector3 variance;     // variance of `dynamic`
  Vector3 uncertainty;  // uncertainty of `bias`, in degrees a second
  Vector3 gravity;      // a unit vector in the device's frame
  float temperature;    // in degrees Celsius
  u8 coexistence;       // current disturbances, as bits of GyroDisturbances::DisturbanceFlag
  u8 is_ready, has_converged, is_fixed, has_only_worst_case_accuracy;
  u8 ignores_dynamic;  // the bias contains only the part that depends on the temperature
  u8 is_updated;
};
static_assert(sizeof(GyroBiasRecord) == 72);
