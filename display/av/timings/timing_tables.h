// Timings by the numbers that two standards have given them; number 1 is the first.
#pragma once
#include <span>

#include "common/types.h"

struct StandardTiming {
  enum Flag : u8 { kAcross = 1, kDown = 2, kBoth = 3, kInterlaced = 4 };  // where the sync is positive

  struct Axis {
    u16 active, front_porch, sync_width, total;
  };
  u16 rate;   // as it is called: hertz
  u32 clock;  // kilohertz
  Axis across, down;
  u8 flags = 0;
  u8 aspect_ratio = 0;  // 0: it follows from the size
  u8 repetition = 0;
};

std::span<const StandardTiming> monitor_timings();     // of VESA
std::span<const StandardTiming> television_timings();  // of CTA-861
