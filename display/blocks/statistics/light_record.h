// The record with which the host selects the parts of the picture whose light is measured, and reads the sums.
#pragma once
#include "common/types.h"

struct GXVALSSConfig {
  static constexpr u32 kMaxWindows = 64, kMaxChannels = 4;
  struct Window {
    u32 x, y, width, height;
    u8 is_enabled;
    u8 reserved[3];
  };

  u32 version, reserved;
  Window windows[kMaxWindows];
  u32 coefficients[3];  // weight of each colour in the first channel, with 8 fractional bits
  u32 reserved2;
  u64 sums[kMaxChannels][kMaxWindows];  // the measured sums, which the host can only read
  u32 window_count, channel_count;
};
static_assert(sizeof(GXVALSSConfig) == 3360);
