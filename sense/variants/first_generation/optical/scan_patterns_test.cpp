#include "sense/variants/first_generation/optical/scan_patterns.h"

#include <gtest/gtest.h>

#include <bit>

#include "kernel/native/stopped.h"

namespace {
TEST(ScanPatterns, MatchTheRequestedMeasurements) {
  struct Case {
    u64 requests;
    u32 pattern, configuration;
  };
  for (const Case& c : {Case{0, kNoScanPattern, 15},
                        {0x2'0001'0000'0002, 0, 0},
                        {0x10'0010'0000'0020, 51, 22},
                        {0x4'0002, 2, 1},   // bit 18 requests the same lights as the bits 0x380
                        {0x10'0002, 4, 2},  // bit 20 requests the same lights as the bits 0x340
                        {0x4'4003, 3, 27},
                        {0x10'4003, 5, 29},
                        {0x4'0390, 41, 26},  // lights of bit 18 are also requested individually
                        {0x10'0350, 43, 26},
                        {0x8'0000, kHostScanPatternIndex, 30}}) {
    SCOPED_TRACE(c.requests);
    EXPECT_EQ(scan_pattern_for(c.requests), c.pattern);
    EXPECT_EQ(configuration_index(c.pattern), c.configuration);
  }
  EXPECT_THROW(scan_pattern_for(0x3), Stopped);
}

// Each frame fits into the chip's FIFO, and sequences contain only existing patterns.
TEST(ScanPatterns, FitTheChipsLimits) {
  for (u32 pattern = 0; pattern < kScanPatternCount; ++pattern) {
    SCOPED_TRACE(pattern);
    const OpticalConfiguration& configuration = configuration_for_pattern(pattern);
    EXPECT_LE(configuration.sequence.size(), 32u);
    for (u32 position = 0; position < configuration.sequence.size(); ++position) {
      const auto& measurements = configuration.patterns[configuration.pattern_at(position)];
      ASSERT_FALSE(measurements.empty());
      u32 samples = 0;
      for (const char measurement : measurements) {
        ASSERT_LT(static_cast<u8>(measurement), kMeasurementCount);
        samples += static_cast<u32>(
            std::popcount(u32{configuration.photodiode_selection(static_cast<u8>(measurement))} >> 4));
      }
      EXPECT_LE(measurements.size(), 9u);
      EXPECT_LE(samples, 36u);
    }
  }
}

TEST(ScanPatterns, HaveSeparateSamplingRatesForHeartRateAndSkinContact) {
  EXPECT_EQ(hw_arbiter_rate(0, 0x2'0001'0000'0002, false), 8u);
  EXPECT_EQ(hw_arbiter_rate2(0, 0x2'0001'0000'0002, false), 32u);
  EXPECT_EQ(hw_arbiter_rate(1, 0x2'0001'0000'0002, false), 0u);
  EXPECT_EQ(hw_arbiter_rate(1, 0x20'0000'4001, false), 8u);
  EXPECT_EQ(hw_arbiter_rate(0, u64{1} << 40, false), 0u);
  EXPECT_EQ(hw_arbiter_rate(0, u64{1} << 40, true), 256u);
}
}  // namespace
