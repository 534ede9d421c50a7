#include "hub/motion/compass/disturbance_detector.h"

#include <gtest/gtest.h>

namespace {
struct MagneticDisturbances : testing::Test {
  // Passes a constant field to the detector. Returns how often the detector requests a cleaning of the compass.
  int measure(float strength, double seconds) {
    int count = 0;
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += 10'000)
      count += detector.update({strength, 0, 0}, time, {.is_found = true, .limits_magnitude = true});
    return count;
  }
  u64 time = 10'000;
  QVRMagneticDisturbanceDetector detector;
};

TEST_F(MagneticDisturbances, CompassCleaningIsRequestedOnlyWhileTheDeviceMoves) {
  EXPECT_EQ(measure(50, 10), 0);
  detector.set_moving(true);
  EXPECT_EQ(measure(50, 10), 1);  // the first cleaning needs no disturbance
  EXPECT_EQ(measure(2390, 10), 0);
  EXPECT_EQ(measure(50, 10), 1);
  EXPECT_TRUE(detector.report().saturation_ended);
  EXPECT_GT(detector.report().since_event, 500'000u);
  EXPECT_EQ(detector.report().events, 1u);

  detector.record_demagnetization(false);
  EXPECT_EQ(measure(50, 10), 1);
  EXPECT_TRUE(detector.report().is_repeated);
  detector.record_demagnetization(
      false);  // after a second failed cleaning, the disturbance is not reported again
  EXPECT_EQ(measure(50, 10), 0);
}

TEST_F(MagneticDisturbances, AreReportedAgainWhileTheyLast) {
  detector.set_moving(true);
  measure(50, 10);
  EXPECT_EQ(measure(2390, 1790), 0);
  EXPECT_EQ(measure(2390, 20), 1);
  EXPECT_TRUE(detector.report().is_saturated_long);
}
}  // namespace
