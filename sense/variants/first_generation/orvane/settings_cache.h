// The settings that the frames in the air were measured with: they change when a frame says that the chip has taken new
// ones over, not when they are written.
#pragma once
#include "sense/variants/first_generation/orvane/frame.h"
#include "sense/variants/first_generation/orvane/registers.h"

struct OrvaneSettings {
  struct Slot {
    bool is_watched;
    OrvaneMeasuredSample samples[kOrvaneSubMeasurements];  // all but what was measured
  };
  struct Pattern {
    u8 length;
    u8 slots[kOrvaneEntries];
  };

  u8 pattern_of[kOrvanePositions];
  Pattern patterns[kOrvanePatterns];
  Slot slots[kOrvaneSlots];
  u16 period;

  void refresh();
  const Pattern& at(u32 position) const { return patterns[pattern_of[position]]; }
};
