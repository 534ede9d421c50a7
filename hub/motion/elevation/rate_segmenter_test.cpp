#include "hub/motion/elevation/rate_segmenter.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {
struct ClimbDetection : testing::Test {
  // Moves the device up or down. `speed` is in metres a second, `pace` in steps a second. `interval` is the time
  // between two samples in microseconds; the default is the interval that the hub's image uses.
  void move(double seconds, float speed, double pace, u64 interval = 10'000) {
    std::normal_distribution<float> noise(0, 0.15f);
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += interval) {
      height += speed * static_cast<float>(interval) * 1e-6f;
      steps += pace * static_cast<double>(interval) * 1e-6;
      segmenter.onFilterSample({.altitude = height,
                                .speed = speed + noise(random),
                                .acceleration = 15 * noise(random),
                                .time = time});
      if (time < next_record) continue;
      next_record = time + 2'560'000;
      const u32 total = static_cast<u32>(steps), taken = total - std::exchange(last_steps, total);
      segmenter.onStepRecord({.totalSteps = total,
                              .new_steps = taken,
                              .period_start = time - 2'560'000,
                              .period_end = time,
                              .time = time},
                             time);
    }
  }

  std::mt19937 random{1};
  u64 time = 1'000'000, next_record = time;
  float height = 100;
  double steps = 0;
  u32 last_steps = 0;
  std::vector<VerticalMotionSegment> found;
  QVRVerticalRateSegmenter segmenter{[](void* test, const VerticalMotionSegment& segment) {
                                       static_cast<ClimbDetection*>(test)->found.push_back(segment);
                                     },
                                     this};
};

TEST_F(ClimbDetection, RecognizesAClimbOnStairs) {
  move(70, 0, 1.8);
  const u64 start = time;
  move(20, 0.3f, 1.8);
  const u64 end = time;
  move(70, 0, 1.8);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_NEAR(static_cast<double>(found[0].start), static_cast<double>(start), 1e6);
  EXPECT_NEAR(static_cast<double>(found[0].end), static_cast<double>(end), 1e6);
  EXPECT_NEAR(found[0].altitudeChange, 6, 0.5);
  EXPECT_NEAR(found[0].slope, 0.3f, 0.02);
  EXPECT_TRUE(found[0].is_valid_climb());
}

// When this climb is evaluated, the segmenter no longer stores the window in which it began.
TEST_F(ClimbDetection, MeasuresTheFullHeightOfAClimbOfAlmostAMinute) {
  constexpr float kSeconds = 57, kSpeed = 0.27f;
  move(20, 0, 1.8);
  move(kSeconds, kSpeed, 1.8);
  move(70, 0, 1.8);
  ASSERT_FALSE(found.empty());
  EXPECT_NEAR(found.back().altitudeChange, kSeconds * kSpeed, 0.5);
}

TEST_F(ClimbDetection, IgnoresElevatorRides) {
  move(70, 0, 0);
  move(10, 1.5f, 0);
  move(70, 0, 0);
  ASSERT_FALSE(found.empty());
  for (const VerticalMotionSegment& segment : found) EXPECT_FALSE(segment.is_valid_climb());
}

TEST_F(ClimbDetection, ReportsTheUnfinishedClimbWhenSamplesBecomeRare) {
  move(10, 0, 1.8);
  move(10, 0.3f, 1.8);
  move(2, 0.3f, 1.8, 1'000'000);
  EXPECT_FALSE(found.empty());
  found.clear();
  move(100, 0.3f, 1.8, 1'000'000);
  EXPECT_TRUE(found.empty());
}
}  // namespace
