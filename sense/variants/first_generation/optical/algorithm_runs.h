// Hands a frame to the algorithms: each gets those that it has asked for, at its own rate, with the motion in between.
#pragma once
#include "sense/optical/frame.h"

void hw_arbiter_run_lists(OpticalFrame* frame);
bool algorithms_want_motion();
