#pragma once
#include "common/types.h"

// What a transmitter supports for compressed pictures (DSC). All zeros: no compression.
struct CompressionCapabilities {
  u8 version;
  u8 unused1;
  u16 flags;
  u8 unused2[2];
  // Depth of the line buffer in bits, and smallest step of the compressed size in sixteenths of a bit per pixel.
  u8 line_buffer_depth, smallest_step;
  u16 widest_slice, slices;  // the largest width of a slice, and a bit mask of the possible numbers of slices
  // Size of the rate buffer in bits, and the peak throughput in two modes.
  u32 rate_buffer, peak_throughput[2];
  u32 unused3[2];
};
static_assert(sizeof(CompressionCapabilities) == 32);
