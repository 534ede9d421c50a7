#pragma once
#include "common/types.h"

// What a transmitter supports for compressed pictures (DSC). All zeros: no compression.
struct CompressionCapabilities {
  u8 version;
  u8 unused1;
  u16 flags;
  u8 unused2[2];
  u8 line_buffer_depth, smallest_step;  // in bits; in sixteenths of a bit per pixel
  u16 widest_slice, slices;             // `slices` is a bit mask
  u32 rate_buffer, peak_throughput[2];  // in bits; a value for each of two modes
  u32 unused3[2];
};
static_assert(sizeof(CompressionCapabilities) == 32);
