// Builds the optical frames for the algorithms from the samples of the chip.
#pragma once
#include "sense/optical/frame.h"
#include "sense/variants/second_generation/bexite/frame.h"

void restart_frame_numbers();
// Returns false if the chip has measured nothing.
bool build_optical_frame(const bexite_frame_record& record, u32 status, SecondGenerationFrame& frame);
