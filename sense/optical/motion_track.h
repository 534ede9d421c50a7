// The wrist's movement at any time, interpolated between the accelerometer's samples.
#pragma once
#include "sense/optical/frame.h"

enum class MotionAt { known, not_yet, unknown };

// `not_yet`: the next sample after this time has not arrived.
MotionAt motion_at(u64 time, MotionSample* motion);

// Handles the algorithms' request to start a new series of movement data with the next frame.
void motion_follow(const FrameContext& context);
