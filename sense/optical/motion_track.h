// The wrist's motion at any time, interpolated between the accelerometer's samples.
#pragma once
#include "sense/optical/frame.h"

enum class MotionAt { known, not_yet, unknown };

// `not_yet`: the sample behind that time has not come.
MotionAt motion_at(u64 time, MotionSample* motion);

// Algorithms say with a frame that the next one is to have the motion since then, and that what was before is forgotten.
void motion_follow(const FrameContext& context);
