// Passes a frame to the algorithms. Each algorithm gets frames at its own rate, with the motion samples since its last
// frame.
#pragma once
#include "sense/optical/frame.h"

void hw_arbiter_run_lists(OpticalFrame* frame);
void restart_frame_numbers_of_algorithms();  // restarts the frame numbers in the context sections
bool algorithms_need_motion();
// Considers only the group's running algorithms that need at least two motion samples per frame. Raises `motion_rate`
// to the highest of their motion rates, lowers `rate` to the lowest of their frame rates, and sets `ratio` to
// `motion_rate / rate`.
void hw_arbiter_group_rates(u8 group, u32* motion_rate, u32* rate, u32* ratio);
