// Passes a frame to the algorithms: each gets the frames that it has requested, at its own rate, with the motion
// samples between them.
#pragma once
#include "sense/optical/frame.h"

void hw_arbiter_run_lists(OpticalFrame* frame);
bool algorithms_want_motion();
// Raises the rate of motion, and lowers that of frames, to those of the group's algorithms that want motion between their
// frames, too. The ratio is how many samples of it come with a frame.
void hw_arbiter_group_rates(u8 group, u32* motion_rate, u32* rate, u32* ratio);
