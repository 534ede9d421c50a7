// Makes an optical frame of what the chip has delivered, as the configuration in force explains it.
#pragma once
#include "sense/optical/frame.h"
#include "sense/variants/first_generation/orvane/frame.h"

// False: the chip has left a measurement out.
bool build_optical_frame(const OrvaneFrame& measured, u32 status, OpticalFrame& frame);
void expect_optical_frames(u32 pattern);  // from now on, of this scan pattern
