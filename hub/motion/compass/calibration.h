// Functions to read a compass calibration: the device's own magnetic field and the field around it.
#pragma once
#include <limits>

#include "hub/motion/compass/calibration_record.h"

enum CalibrationSource : u8 {
  kUncalibrated = 0,
  kTurnedAboutOneAxis = 2,  // the device has only been turned about the axis of gravity
  kFirstEstimate = 4,
  kConfirmedFit = 5,
  kNewFit = 6,
};

constexpr CompassCalibration identity_calibration() {
  constexpr float kWorst = std::numeric_limits<float>::max();
  return {.residual = kWorst, .deviation = kWorst, .matrix = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
}
Vector3 calibrated_field(const CompassCalibration& calibration,
                         Vector3 sample);  // the result has length 1 if only the earth's field is present
Vector3 hard_iron_offset(const CompassCalibration& calibration);  // the device's own field in microtesla
// Returns the strength of the earth's field in microtesla; 0: unknown.
float earth_field_strength(const CompassCalibration& calibration);
