// A calibration of the compass, and how good it is.
#pragma once
#include "hub/motion/maths/vector.h"

struct CompassCalibration {
  float confidence, probability;
  float radius_error;  // beside the field that is expected here; -1: none is
  float residual;      // microtesla
  float coverage;      // of a full turn
  float spread;
  float deviation;  // of the lengths of calibrated samples from 1
  float variance;
  u8 agrees_with_history;
  u8 source;
  Vector3 gravity;     // of the device, when it was still
  float matrix[4][3];  // column by column: a sample's scale on the diagonal, the shift in the last column
  float reference_radius;

  // What happened since the last one.
  u8 resets, unused, is_host_awake;
  u64 time;                             // of the last sample
  float newest, lowest, highest, mean;  // of what the chip says besides
};
static_assert(sizeof(CompassCalibration) == 128);
