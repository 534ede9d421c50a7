// Further inputs of the heading filter: the magnetic field around the device, the compass's calibration, and whether
// the device is in a vehicle.
#pragma once
#include "hub/motion/attitude/inputs.h"
#include "hub/motion/attitude/turn_history.h"
#include "hub/motion/compass/calibration.h"

struct HeadingInputs : QVRHMXDMInputs {
  void onGyro(Vector3 rate, u64 time);
  void applyVehicleState(const MotionStateRecord& state);

  // Applies the compass's calibration. The result has length 1 if only the earth's field is present.
  Vector3 calibrated(Vector3 field) const;

  CompassCalibration magCalibration = identity_calibration();  // the current calibration
  QVRRingBuffer<Vector3, 16> magRing;                          // filtered field in microtesla
  float disturbance = 0;           // length of the newest calibrated field, minus 1
  bool magnetometerValid = false;  // whether the measured field is that of the earth
  float minHistoryW = 1;           // cosine of half the angle of the latest turn; see AttitudeHistory

  // Whether the watch is worn with its crown on the right. If not, 180 degrees are added to the heading.
  bool headingFlip = true;
  bool vehicularMounted = false;
  u64 vehicleMountTime = 0;

 private:
  AttitudeHistory turns_;
};
