// What a calibration of the compass says of the device and of the field around it.
#pragma once
#include <limits>

#include "hub/motion/compass/calibration_record.h"

enum CalibrationSource : u8 {
  kUncalibrated = 0,
  kAroundOneAxis = 2,  // the device was only turned around gravity
  kFirstEstimate = 4,
  kConfirmed = 5,
  kFreshFit = 6,
};

constexpr CompassCalibration no_calibration() {
  constexpr float kWorst = std::numeric_limits<float>::max();
  return {.residual = kWorst, .deviation = kWorst, .matrix = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
}
Vector3 calibrate(const CompassCalibration& calibration,
                  Vector3 sample);                         // of length 1 in the earth's field alone
Vector3 offset_of(const CompassCalibration& calibration);  // the device's own field, microtesla
float radius_of(const CompassCalibration& calibration);    // the earth's; 0: unknown
