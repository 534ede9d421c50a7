// Timings of the standards for monitors and televisions, ordered by their numbers in these standards, which begin with
// 1.
#pragma once
#include <span>

#include "common/types.h"

struct StandardTiming {
  enum Flag : u8 { kAcross = 1, kDown = 2, kBoth = 3, kInterlaced = 4 };  // kAcross and kDown: positive sync

  struct Axis {
    u16 active, front_porch, sync_width, total;
  };
  u16 rate;   // nominal rate in Hz
  u32 clock;  // kHz
  Axis across, down;
  u8 flags = 0;
  u8 aspect_ratio = 0;  // 0: calculated from the size
  u8 repetition = 0;
};

std::span<const StandardTiming> monitor_timings();     // defined by VESA
std::span<const StandardTiming> television_timings();  // defined by CTA-861
