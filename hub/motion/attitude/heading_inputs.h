// What the heading filter knows besides: the magnetic field around the device and how it is calibrated, and rides.
#pragma once
#include "hub/motion/attitude/inputs.h"
#include "hub/motion/attitude/turn_history.h"
#include "hub/motion/compass/calibration.h"

struct HeadingInputs : QVRHMXDMInputs {
  void onGyro(Vector3 rate, u64 time);
  void applyVehicleState(const MotionStateRecord& state);

  // The device's scale and offset are taken off: a length of 1 is the earth's field alone.
  Vector3 calibrated(Vector3 field) const;

  CompassCalibration magCalibration{};  // the one in force
  QVRRingBuffer<Vector3, 16> magRing;   // without noise, microtesla
  float disturbance = 0;                // by how much the newest one is longer than 1
  bool magnetometerValid = false;       // the field is the earth's
  float minHistoryW = 1;                // how little the device has turned, see TurnHistory

  bool headingFlip = true;  // the crown is on the right
  bool vehicularMounted = false;
  u64 vehicleMountTime = 0;

 private:
  TurnHistory turns_;
};
