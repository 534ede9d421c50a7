#include "hub/sensors/adc/frame_average.h"

#include <gtest/gtest.h>

TEST(FrameAverage, UsesTheSamplesBetweenTwoFrames) {
  FrameAverage average;
  average.begin();
  for (u64 time = 1; time <= 60; ++time) {
    EXPECT_TRUE(average.add(time, static_cast<s16>(-time)));
    if (time % 10 == 5) average.end_frame(time);
  }
  ASSERT_EQ(average.frames().size(), 5u);
  EXPECT_EQ(average.frames()[0].start, 5u);
  EXPECT_EQ(average.frames()[0].value, -10);
  average.begin();
  EXPECT_TRUE(average.frames().empty());
  average.end_frame(100);
  for (u64 time = 101; time <= 120; ++time) EXPECT_TRUE(average.add(time, 1));
  EXPECT_FALSE(average.add(121, 1));
}
