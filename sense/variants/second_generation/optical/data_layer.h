// Runs the algorithms on a frame. Each algorithm skips frames so that it runs at its own rate.
#pragma once
#include "sense/optical/algorithm.h"

void optical_dal_process(SecondGenerationFrame* frame);
void restart_frame_numbers_of_algorithms();  // restarts the frame numbers in the context sections

struct ResourceSampleRates {
  u16 heart_rate, skin;  // 0: the frame has no such samples
};
u16 optical_dal_slot_rate(u32 resource, const SecondGenerationFrame& frame);
void optical_dal_run_list(u8 group, u8 list, const ResourceSampleRates& rates, SecondGenerationFrame& frame);
