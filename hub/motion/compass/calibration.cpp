#include "hub/motion/compass/calibration.h"

Vector3 calibrated_field(const CompassCalibration& calibration, Vector3 sample) {
  const auto& m = calibration.matrix;
  Vector3 result;
  for (u32 row = 0; row < 3; ++row)
    result[row] = m[0][row] * sample.x + m[1][row] * sample.y + m[2][row] * sample.z + m[3][row];
  return result;
}

Vector3 hard_iron_offset(const CompassCalibration& calibration) {
  const auto& m = calibration.matrix;
  return {-m[3][0] / m[0][0], -m[3][1] / m[1][1], -m[3][2] / m[2][2]};
}

float earth_field_strength(const CompassCalibration& calibration) {
  const auto& m = calibration.matrix;
  if (!(m[0][0] > 0 && m[1][1] > 0 && m[2][2] > 0)) return 0;
  return (1 / m[0][0] + 1 / m[1][1] + 1 / m[2][2]) / 3;
}
