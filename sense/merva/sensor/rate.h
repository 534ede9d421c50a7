// The sensor's frame rate. Each index doubles the rate of the previous one.
#pragma once
#include "common/types.h"

constexpr u32 kMervaIdleRateIndex = 5;           // 32 frames per second
constexpr u32 kMervaDefaultFrameRateIndex = 10;  // 1024 frames per second
// From this rate on, the crown counts as turning, and the pixels' baselines (turning/baseline.h) are not updated.
constexpr u32 kMervaTurningFrameRateIndex = 12;
constexpr u32 kMervaMaxFrameRateIndex = 13;

constexpr u16 merva_rate_mask(u32 index) { return static_cast<u16>((0x8000 >> index) - 1); }
u32 merva_rate_index_from_mask(u16 mask);

void merva_chip_set_rate(u32 index);
void merva_write_frame_rate();  // called when the chip begins to stream
