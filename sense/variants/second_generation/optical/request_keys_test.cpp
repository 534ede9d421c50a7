#include "sense/variants/second_generation/optical/request_keys.h"

#include <gtest/gtest.h>

#include "kernel/native/stopped.h"
#include "sense/variants/second_generation/optical/measurements.h"

namespace {
constexpr u64 scan(u32 bit) { return u64{1} << bit; }

TEST(RequestKeys, SelectFrequencyAndMeasurements) {
  const struct {
    u64 key;
    u32 frequency, slots, pattern;
  } kCases[] = {
      {scan(32) | scan(38), 0, 0, 0},        // neither heart rate nor skin contact
      {scan(33) | 1, 8, 1, 5},               // continuous heart rate
      {scan(37) | 4, 64, 5, 4},              //
      {scan(37) | 8, 256, 5, 4},             //
      {scan(44) | 8, 256, 3, 2},             // watch worn on one side of the wrist
      {scan(45) | 8, 256, 3, 3},             // watch worn on the other side
      {scan(42) | 1 << 8, 256, 7, 4},        // gain control alone
      {scan(42) | scan(44) | 8, 256, 3, 8},  // gain control and an algorithm, which determines the slots
      {scan(46) | 1 << 4, 8, 2, 0},          // skin contact
  };
  for (const auto& [key, frequency, slots, pattern] : kCases) {
    SCOPED_TRACE(key);
    FrontEndResourceRequest request;
    hw_arbiter_key_decode(&request, key);
    EXPECT_EQ(request.frequency, frequency);
    EXPECT_EQ(request.slots, slots);
    EXPECT_EQ(hw_arbiter_pattern_of(key), pattern);
  }
  FrontEndResourceRequest request;
  EXPECT_THROW(hw_arbiter_key_decode(&request, 1 << 5), Stopped);
  EXPECT_EQ(skin_measurement_pattern_of(scan(46)), 3u);
}

TEST(RequestKeys, HighestFrameRateConsidersOnlyTheSelectedAlgorithms) {
  constexpr u64 kBoth = scan(33) | 1 | scan(42) | 1 << 8;  // continuous heart rate and gain control
  EXPECT_EQ(max_requested_frame_rate(kBoth, kHeartRateFrequencyBits), 8u);
  EXPECT_EQ(max_requested_frame_rate(kBoth, kHeartRateFrequencyBits | kPimboFrequencyBits), 256u);
  EXPECT_EQ(max_requested_frame_rate(1 | 8, kHeartRateFrequencyBits), 256u);
  EXPECT_EQ(max_requested_frame_rate(kBoth, kSkinContactFrequencyBits), 0u);
}

// A slot makes one measurement at a time, so each measurement of a pattern needs its own slot.
TEST(RequestKeys, MeasurementsMadeTogetherUseDifferentChipSlots) {
  for (u32 resource = 0; resource < 2; ++resource)
    for (u32 pattern = 0; pattern < kHeartRateMeasurementPatternCount; ++pattern) {
      const auto measurements = hal_pattern_measurements(resource, pattern);
      for (u32 slot = 0; slot < measurements.size(); ++slot) {
        EXPECT_EQ(hal_res(measurements[slot]), resource) << pattern;
        EXPECT_EQ(hal_tslot(measurements[slot]), slot) << pattern;
      }
    }
  EXPECT_THROW(hal_tslot(21), Stopped);
  EXPECT_THROW(hal_res(24), Stopped);
}
}  // namespace
