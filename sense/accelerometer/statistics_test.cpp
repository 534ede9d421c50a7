#include "sense/accelerometer/statistics.h"

#include <gtest/gtest.h>

// The window contains the latest five blocks. Earlier movement must not leave rounding errors behind.
TEST(AxisWindow, ReportsNoVarianceAfterMovementHasEnded) {
  constexpr u32 kSamples = 50, kMovingBlocks = 100'000;
  constexpr float kSampleUnit = 1.f / (1 << 24);
  AxisWindow window{};
  BlockSampleCounts counts{};
  float variance = 0;
  const auto add_block = [&](float distance) {
    for (u32 i = 0; i < kSamples; ++i) window.add(0.7f + (i % 2 ? distance : -distance));
    counts.current += kSamples;
    variance = window.close(counts.close());
  };
  for (u32 i = 0; i < kMovingBlocks; ++i) add_block(0.3f + static_cast<float>(i % 100) / 1000);
  EXPECT_GT(variance, 0.1f);
  for (u32 i = 0; i < kAccelStatisticsBlockCount; ++i) add_block(0);
  EXPECT_LT(variance, 100 * kSampleUnit);
}
