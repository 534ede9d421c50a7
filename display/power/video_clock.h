// Calculates the settings of the video clock: the source and divider for a frequency, and the PLL settings that
// generate it from 24 MHz.
#pragma once
#include <span>

#include "common/io_status.h"

struct PllSetting {
  u32 frequency;   // the resulting frequency; 0: none
  u16 multiplier;  // multiplier of the reference frequency
  u8 reference_divider;
  u8 post_divider;  // the divider minus 1
  u8 pre_factor;
  u8 constants[2];
  struct {
    u32 numerator, denominator;
  } fraction;  // added to the multiplier
};

struct VideoClockEntry {
  enum Flag : u32 { kPllMayBeComputed = 1 << 16, kExactOnly = 1 << 17 };

  u16 pipe;
  u32 frequency;  // Hz
  u16 source;
  u32 divider;
  u32 flags;
  PllSetting pll;
};

// Data of the display clock manager, available after it has started
struct VideoClocks {
  std::span<const VideoClockEntry> entries;
  std::span<const PllSetting> presets;
};
extern VideoClocks display_video_clocks;

PllSetting find_pll(u32 frequency);  // returns settings with a deviation of at most 2 ppm
// Sorted by frequency, with an empty element at the end.
extern const std::span<const PllSetting> pll_presets;

// Selects the clock of the pipe for a frequency.
IoStatus choose_video_clock(const VideoClocks& clocks, u16 pipe, u32 frequency, VideoClockEntry* chosen);
