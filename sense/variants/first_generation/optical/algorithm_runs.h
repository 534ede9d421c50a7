// Passes a frame to the algorithms: each gets the frames that it has requested, at its own rate, with the motion
// samples between them.
#pragma once
#include "sense/optical/frame.h"

void hw_arbiter_run_lists(OpticalFrame* frame);
bool algorithms_want_motion();
// Raises the motion rate, and lowers the frame rate, to those of the group's algorithms that also need motion between
// their frames. `ratio` is the number of motion samples per frame.
void hw_arbiter_group_rates(u8 group, u32* motion_rate, u32* rate, u32* ratio);
