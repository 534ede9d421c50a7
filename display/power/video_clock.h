// Calculates the settings of the video clock: the source and divider for a frequency, and the PLL settings that
// generate it from 24 MHz.
#pragma once
#include <span>

#include "common/io_status.h"

struct PllSetting {
  u32 frequency;   // the resulting frequency in Hz; 0: no setting was found
  u16 multiplier;  // factor for the reference frequency
  u8 reference_divider;
  u8 post_divider;  // the divider minus 1
  u8 pre_factor;
  u8 constants[2];
  struct {
    u32 numerator, denominator;
  } fraction;  // fraction that is added to `multiplier`
};

struct VideoClockEntry {
  enum Flag : u32 { kAllowComputedPll = 1 << 16, kExactOnly = 1 << 17 };

  u16 pipe;
  u32 frequency;  // in Hz
  u16 source;
  u32 divider;
  u32 flags;
  PllSetting pll;
};

// The clocks that the display's pipes can use. They are available after the display clock manager has started.
struct VideoClocks {
  std::span<const VideoClockEntry> entries;
  std::span<const PllSetting> presets;
};
extern VideoClocks display_video_clocks;

PllSetting find_pll_setting(u32 frequency);  // finds a PLL setting whose frequency deviates by at most 2 ppm
extern const std::span<const PllSetting> pll_presets;  // sorted by frequency; the last element is empty

// Selects the clock of a pipe for a frequency. If neither a fixed clock nor the PLL provides this frequency, selects
// another clock of the pipe.
IoStatus choose_video_clock(const VideoClocks& clocks, u16 pipe, u32 frequency, VideoClockEntry* chosen);
