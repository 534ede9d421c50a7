// Timings of the standards for monitors and televisions. Each table is in the order of the timings' numbers in the
// standard. The first entry has the number 1.
#pragma once
#include <span>

#include "common/types.h"

struct StandardTiming {
  enum Flag : u8 {
    kPositiveHSync = 1,
    kPositiveVSync = 2,
    kPositiveSyncs = 3,
    kInterlaced = 4
  };  // HSync and VSync: the polarity of the sync pulses is positive

  struct Axis {
    u16 active, front_porch, sync_width, total;
  };
  u16 rate;   // nominal rate in Hz
  u32 clock;  // kHz
  Axis across, down;
  u8 flags = 0;
  u8 aspect_ratio = 0;  // 0: calculated from the size
  u8 pixel_repetition = 0;
};

std::span<const StandardTiming> standard_monitor_timings();     // defined by VESA
std::span<const StandardTiming> standard_television_timings();  // defined by CTA-861
