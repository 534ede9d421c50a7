#include "display/framebuffer/frame_counter.h"

#include <gtest/gtest.h>

namespace {
TEST(FrameCounter, CountsRepeatedFrames) {
  constexpr u32 kHalfAsOften = 2 << 16;
  GXV::FrameCounter counter;
  counter.frame_duration = 59'999;
  counter.count(kFullRefreshMode, 0);  // `frame_period` is 0, so each swap counts as one frame
  counter.frame_period = 10'000;
  counter.count(0, 0);
  EXPECT_EQ(counter.counts()[0], 1u + 6);
  counter.count(kReducedRefreshMode, kHalfAsOften);
  counter.count(0, 0);
  EXPECT_EQ(counter.counts()[1], 3u + 3);
  counter.count(kFullRefreshMode, 0);
  EXPECT_EQ(counter.counts()[0], 7u + 6);
}
}  // namespace
