// The settings that the arriving frames were measured with. They change when a frame reports that the chip has applied
// new settings, not when these are written.
#pragma once
#include <algorithm>
#include <span>

#include "sense/variants/first_generation/orvane/frame.h"
#include "sense/variants/first_generation/orvane/registers.h"

struct OrvaneSettings {
  struct Slot {
    bool is_monitored;
    OrvaneSampleWithSettings
        samples[kOrvaneSubMeasurementCount];  // the fields for measured values are not used
  };
  struct SlotPattern {
    u8 length;
    u8 slots[kOrvaneEntriesPerPattern];

    // Returns the part of a frame's samples that this pattern fills.
    template <typename Sample>
    std::span<Sample> of(Sample (&samples)[kOrvaneSampleCount]) const {
      return std::span(samples).first(std::min(length * kOrvaneSubMeasurementCount, kOrvaneSampleCount));
    }
  };

  bool are_known;  // false until the chip has reported them
  u8 pattern_of[kOrvaneSequencePositionCount];
  SlotPattern patterns[kOrvanePatternCount];
  Slot slots[kOrvaneSlotCount];
  u16 period;

  void refresh(const FrontEndRegisters& registers);
  const SlotPattern& at(u32 position) const { return patterns[pattern_of[position]]; }
  bool has_monitored_slot(u32 position) const;
};
