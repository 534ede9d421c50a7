#pragma once
#include "common/types.h"

// What a transmitter can do with compressed pictures; all zeros: nothing.
struct CompressionCapabilities {
  u8 version;
  u8 unused1;
  u16 flags;
  u8 unused2[2];
  u8 line_buffer_depth, smallest_step;  // bits; sixteenths of a bit a pixel
  u16 widest_slice, slices;             // a mask
  u32 rate_buffer, peak_throughput[2];  // bits; by mode
  u32 unused3[2];
};
static_assert(sizeof(CompressionCapabilities) == 32);
