// The settings that the frames in the air were measured with: they change when a frame says that the chip has taken new
// ones over, not when they are written.
#pragma once
#include <algorithm>
#include <span>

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

    // Those of a frame's samples that it has measured.
    template <typename Sample>
    std::span<Sample> of(Sample (&samples)[kOrvaneSamples]) const {
      return std::span(samples).first(std::min(length * kOrvaneSubMeasurements, kOrvaneSamples));
    }
  };

  bool are_known;  // not until the chip says so
  u8 pattern_of[kOrvanePositions];
  Pattern patterns[kOrvanePatterns];
  Slot slots[kOrvaneSlots];
  u16 period;

  void refresh(const ChipRegisters& registers);
  const Pattern& at(u32 position) const { return patterns[pattern_of[position]]; }
  bool has_watched(u32 position) const;
};
