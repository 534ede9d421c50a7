#include "hub/motion/elevation/vertical_filter.h"

#include <gtest/gtest.h>

#include <random>

#include "common/durations.h"
#include "hub/motion/maths/altitude.h"

namespace {
struct VerticalFilterTest : testing::Test {
  // Moves the device with a constant acceleration in metres a second squared, and stores the filter's last result.
  void accelerate(double seconds, double acceleration) {
    std::normal_distribution<float> noise(0, 2);
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += 5000) {
      speed += acceleration * 0.005;
      height += speed * 0.005;
      if (time % 10'000 == 0)
        filter.add_motion({.attitude = quatIdentity(),
                           .user_acceleration = {0, 0, static_cast<float>(acceleration / -9.80665)},
                           .time = time});
      const float pressure = pressure_at_altitude(static_cast<float>(height)) + noise(random);
      if (const auto entry = filter.add_pressure({pressure, 25, time})) newest = *entry;
      fastest = std::fmax(fastest, std::fabs(newest.speed));
    }
  }
  std::mt19937 random{1};
  u64 time = 1'000'000;
  double height = 100, speed = 0;
  VerticalMotionFilter filter;
  VerticalMotionSample newest{};
  float fastest = 0;  // highest speed that the filter has reported, up or down
};

TEST_F(VerticalFilterTest, TracksAltitudeAndSpeedInAnElevator) {
  filter.set_smoothed_pressure({time, pressure_at_altitude(100)});
  accelerate(5, 0);
  EXPECT_NEAR(newest.altitude, 100, 0.1);
  accelerate(2, 0.8);
  EXPECT_NEAR(newest.speed, speed, 0.1);
  accelerate(5, 0);
  EXPECT_NEAR(newest.altitude, height, 0.1);
  EXPECT_NEAR(newest.pressure, pressure_at_altitude(static_cast<float>(height)), 2);
  EXPECT_GT(newest.covariance[0], 0);
  EXPECT_EQ(newest.covariance[1], newest.covariance[4]);
}

TEST_F(VerticalFilterTest, ReportsNoClimbIfTheSmoothedPressureIsMissingOrOutdated) {
  accelerate(5, 0);
  EXPECT_NEAR(newest.altitude, 100, 0.1);
  EXPECT_LT(fastest, 1) << "after the start of the image";

  filter.set_smoothed_pressure({time, pressure_at_altitude(100)});
  time += 3600 * kSecond;
  height = 500;
  fastest = 0;
  accelerate(5, 0);
  EXPECT_NEAR(newest.altitude, 500, 0.1);
  EXPECT_LT(fastest, 1) << "after an hour without samples";
}

// The device's motion may be measured for other clients while the barometer is off.
TEST_F(VerticalFilterTest, ReportsNoClimbAfterTheBarometerWasOff) {
  accelerate(5, 0);
  for (int i = 0; i < 6000; ++i) filter.add_motion({.attitude = quatIdentity(), .time = time += 10'000});
  height = 500;
  fastest = 0;
  accelerate(5, 0);
  EXPECT_NEAR(newest.altitude, 500, 0.1);
  EXPECT_LT(fastest, 1);
}

TEST_F(VerticalFilterTest, DeliversNothingWithoutAccelerationSamples) {
  accelerate(1, 0);
  newest.time = 0;
  for (u64 i = 0; i < 100; ++i) EXPECT_FALSE(filter.add_pressure({101'000, 25, time += 5000}));
  time += 1'500'000;
  EXPECT_FALSE(filter.add_pressure({101'000, 25, time}));
}
}  // namespace
