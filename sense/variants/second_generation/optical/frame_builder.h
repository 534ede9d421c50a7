// Builds an optical frame from the chip's samples. Returns false if the chip has measured nothing.
#pragma once
#include "sense/optical/frame.h"
#include "sense/variants/second_generation/bexite/frame.h"

void restart_frame_numbers();
bool build_optical_frame(const bexite_frame_record& record, u32 status, SecondOpticalFrame& frame);
