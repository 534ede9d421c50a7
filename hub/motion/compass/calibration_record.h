// A calibration of the compass, with its quality.
#pragma once
#include "hub/motion/maths/vector.h"

struct CompassCalibration {
  float confidence, probability;
  float radius_error;  // relative to the expected strength of the field; -1: the expected strength is unknown
  float residual;      // mean distance of the samples from the fitted sphere, in microtesla
  float coverage;      // how far the device was turned, as a fraction of a full turn
  float spread;
  float deviation;  // mean error of the calibrated samples' lengths, which should be 1
  float variance;
  u8 agrees_with_history;
  u8 source;
  Vector3 gravity;  // in the device's frame, when the device was still
  // Stored column by column: the scale of a sample on the diagonal, the offset in the last column.
  float matrix[4][3];
  float reference_radius;

  // The following members describe events and samples since the previous calibration.
  u8 resets, unused, is_host_awake;
  u64 time;  // time of the last sample
  // Values of CompassSample::fourth, which the chip measures besides the field.
  float newest, lowest, highest, mean;
};
static_assert(sizeof(CompassCalibration) == 128);
