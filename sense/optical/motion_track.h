// The wrist's movement at any time, interpolated between the accelerometer's samples.
#pragma once
#include "sense/optical/algorithm_id.h"
#include "sense/optical/frame.h"

enum class MotionLookupResult { available, pending, missing };

// `pending`: no sample after this time has arrived. `motion` is then the latest sample before this time, since some
// algorithms need a value with each frame: without gravity, a still wrist would seem to move.
MotionLookupResult motion_at(u64 time, MotionSample* motion);

// Returns whether accel_latest_motion() was up to date during the frame. Only the continuous heart rate updates it.
inline bool has_latest_motion(const FrameContext& context) {
  return has_algorithm(context.running, kVarianceArbiter);
}

// If the algorithms have requested it in `context.outcome`, updates the variances of the accelerometer's axes with the
// next sample, or restarts the variance of the magnitude.
void motion_update_statistics(const FrameContext& context);
