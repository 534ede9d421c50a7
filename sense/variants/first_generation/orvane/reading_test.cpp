#include "sense/variants/first_generation/orvane/reading.h"

#include <gtest/gtest.h>

// The frame's pattern uses the chip's slots 5 and 2. Clients must receive each value with the settings of its slot.
TEST(OrvaneReading, ClientsReceiveEachValueWithItsSettings) {
  constexpr u8 kSlots[] = {5, 2}, kPattern = 1, kPosition = 3;
  constexpr u64 kFirstValue = 1000;
  static OrvaneSettings settings;
  settings.pattern_of[kPosition] = kPattern;
  settings.patterns[kPattern] = {.length = 2, .slots = {kSlots[0], kSlots[1]}};
  for (const u8 slot : kSlots)
    for (u8 sub = 0; sub < kOrvaneSubMeasurementCount; ++sub)
      settings.slots[slot].samples[sub] = {.current = static_cast<u8>(10 * slot), .gain = sub, .slot = slot};
  static OrvaneReading reading;
  for (u32 i = 0; i < 2 * kOrvaneSubMeasurementCount; ++i) {
    OrvaneTag tag;
    tag.position = kPosition;
    tag.entry = i / kOrvaneSubMeasurementCount;
    tag.sub = i % kOrvaneSubMeasurementCount;
    reading.samples[i] = {kFirstValue + i, tag.word};
  }
  static OrvaneFrame frame;
  reading.fill_record(settings, frame);
  EXPECT_EQ(frame.pattern, kPattern);
  EXPECT_EQ(frame.slots, 2);
  for (u32 i = 0; i < 2 * kOrvaneSubMeasurementCount; ++i) {
    const OrvaneSampleWithSettings& sample = frame.samples[i];
    EXPECT_EQ(+sample.value, kFirstValue + i);
    EXPECT_EQ(sample.slot, kSlots[i / kOrvaneSubMeasurementCount]) << i;
    EXPECT_EQ(sample.current, 10 * sample.slot) << i;
    EXPECT_EQ(sample.gain, i % kOrvaneSubMeasurementCount) << i;
  }
}
