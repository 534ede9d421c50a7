// The clock of the video signal: which source and divider a frequency needs, and how a PLL makes it out of 24 MHz.
#pragma once
#include <span>

#include "common/io_status.h"

struct PllSetting {
  u32 frequency;   // that it achieves; 0: none
  u16 multiplier;  // of the reference
  u8 reference_divider;
  u8 post_divider;  // less one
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

// What the display clock manager knows once it has started.
struct VideoClocks {
  std::span<const VideoClockEntry> entries;
  std::span<const PllSetting> presets;
};
extern VideoClocks display_video_clocks;

PllSetting find_pll(u32 frequency);                    // within 2 millionths of it
extern const std::span<const PllSetting> pll_presets;  // by frequency, and one without at the end

// The clock for the pipe at the frequency.
IoStatus choose_video_clock(const VideoClocks& clocks, u16 pipe, u32 frequency, VideoClockEntry* chosen);
