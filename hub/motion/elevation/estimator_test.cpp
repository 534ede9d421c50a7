#include "hub/motion/elevation/estimator.h"

#include <gtest/gtest.h>

#include <random>

#include "common/durations.h"
#include "hub/motion/maths/altitude.h"

namespace {
constexpr u64 kShortInterval = 40'000, kWindowDuration = 2'560'000;

struct Elevation : testing::Test {
  // Moves the wearer. `rise` is in metres a second, `pace` in steps a second.
  void move(double seconds, double rise, double pace) {
    std::normal_distribution<float> noise(0, 1);
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += interval) {
      height += rise * static_cast<double>(interval) * 1e-6;
      steps += pace * static_cast<double>(interval) * 1e-6;
      estimator.add({pressure_at_altitude(static_cast<float>(height)) + noise(random), 25, time});
      if (time < next_record) continue;
      next_record = time + kWindowDuration;
      const u32 total = static_cast<u32>(steps);
      const StepRecord record{.totalSteps = total,
                              .new_steps = total - last_steps,
                              .period_start = total == last_steps ? 0 : time - kWindowDuration,
                              .period_end = time,
                              .time = time};
      last_steps = total;
      newest = estimator.update(record, nullptr);
      flags |= newest.flags;
    }
  }

  std::mt19937 random{1};
  u64 interval = kShortInterval;  // between the barometer's samples, in microseconds
  u64 time = 1'000'000, next_record = time;
  double height = 100, steps = 0;
  u32 last_steps = 0;
  u16 flags = 0;
  ElevationRecord newest{};
  QVRElevationEstimator estimator;
};

TEST_F(Elevation, CountsFloorsClimbedOnFoot) {
  constexpr double kStairs = 0.3, kOnStairs = 1.6, kFloor = 3.4;
  const struct {
    const char* what;
    double metres, rise, pace;
    u32 up, down;
  } cases[] = {
      {"three floors", 3 * kFloor, kStairs, kOnStairs, 3, 0},
      {"six floors down", 6 * kFloor, -kStairs, 2, 0, 6},
      {"a lift", 10, 1, 0, 0, 0},
      {"an escalator", 10, 0.5, 0.5, 0, 0},
      {"a hill", 10, 0.08, 1.8, 0, 0},
      {"a step", 1, kStairs, kOnStairs, 0, 0},
  };
  for (const auto& [what, metres, rise, pace, up, down] : cases) {
    std::construct_at(&estimator);
    move(60, 0, 1.8);
    const double height_before = height;
    move(metres / std::fabs(rise), rise, pace);
    move(60, 0, 1.8);
    EXPECT_EQ(newest.floors_up, up) << what;
    EXPECT_EQ(newest.floors_down, down) << what;
    const double change = static_cast<double>(newest.ascended) - newest.descended;
    EXPECT_NEAR(change / 100, height - height_before, 0.5) << what;
  }
}

TEST_F(Elevation, MeasuresTheTotalClimb) {
  move(60, 0, 1.8);
  for (int i = 0; i < 5; ++i) {
    move(20, 0.3, 1.6);
    move(20, 0, 1.8);
    move(20, -0.3, 1.8);
    move(20, 0, 1.8);
  }
  EXPECT_NEAR(estimator.climbs.climbedTotal() / 100.0, 30, 3);
  move(10, 1, 0);  // a ride in a lift
  move(60, 0, 1.8);
  EXPECT_NEAR(estimator.climbs.climbedTotal() / 100.0, 30, 3);
}

// The sensors are suspended for an hour during a walk.
TEST_F(Elevation, GapInTheSamplesDoesNotCountAsAClimb) {
  move(60, 0, 1.8);
  time += kHour;
  height += 10;
  move(60, 0, 1.8);
  EXPECT_EQ(estimator.climbs.climbedTotal(), 0u);
}

// The barometer only measures once a second while the wearer stands still.
TEST_F(Elevation, CountsAFloorClimbedRightAfterStandingStill) {
  move(60, 0, 1.8);
  interval = kSecond;
  move(20, 0, 0);
  move(2, 0.3, 1.6);
  interval = kShortInterval;
  move(10, 0.3, 1.6);
  move(60, 0, 1.8);
  EXPECT_EQ(newest.floors_up, 1u);
}

// Floors are evaluated with a delay. Those that the wearer climbs during the workout do not count.
TEST_F(Elevation, CountsAFloorClimbedRightBeforeAWorkout) {
  constexpr u8 kRowing = 12;
  for (const int delay : {0, 9, 18}) {
    std::construct_at(&estimator);
    move(60, 0, 1.8);
    move(12, 0.3, 1.6);
    move(delay, 0, 1.8);
    estimator.floors.set_workout(kRowing, 0);
    move(60, 0, 1.8);
    EXPECT_EQ(newest.floors_up, 1u) << "workout after " << delay << " seconds";
    move(12, 0.3, 1.6);
    move(60, 0, 1.8);
    EXPECT_EQ(newest.floors_up, 1u);
  }
}

// The barometer pauses briefly when another client changes its sample rate, for example when the wearer begins to walk.
TEST_F(Elevation, CountsAFloorDuringWhichTheBarometerPauses) {
  constexpr double kClimbTime = 12;
  for (int before = 0; before < kClimbTime; ++before) {
    std::construct_at(&estimator);
    move(60, 0, 1.8);
    move(before, 0.3, 1.6);
    time += 80'000;  // the next sample comes 120 ms after the previous one
    move(kClimbTime - before, 0.3, 1.6);
    move(60, 0, 1.8);
    EXPECT_EQ(newest.floors_up, 1u) << "pause after " << before << " seconds";
  }
}

TEST_F(Elevation, PressureRangeIsUnknownBeforeTheFirstSmoothedPressure) {
  move(5, 0, 0);
  EXPECT_EQ(newest.pressure_range, -1);
  move(5, 0, 0);
  EXPECT_GT(newest.pressure_range, 0);
}

// At rest, the barometer delivers one sample every second.
TEST(PressureSmoother, NeedsThreeSamplesAtOneHertzForItsFirstValue) {
  QVRPressureSmoother smoother;
  u64 time = 10 * kSecond;
  EXPECT_FALSE(smoother.add(100'000, time));
  time += kSecond;
  EXPECT_FALSE(smoother.add(100'000, time));
  for (const float expected : {100'046.65f, 100'071.54f, 100'084.82f}) {
    time += kSecond;
    EXPECT_TRUE(smoother.add(100'100, time));
    EXPECT_NEAR(smoother.newest().pressure, expected, 0.1);
    EXPECT_EQ(smoother.newest().time, time - 1'591'549);
  }
}

TEST(StepCountHistory, InterpolatesTheStepCount) {
  StepCountHistory track;
  EXPECT_FALSE(track.stepsAt(kSecond));
  track.add({.totalSteps = 100,
             .new_steps = 9,
             .period_start = 10 * kSecond,
             .period_end = 18 * kSecond,
             .time = 18'500'000});
  const struct {
    u64 time;
    u32 steps;
  } cases[] = {{9 * kSecond, 91}, {14 * kSecond, 96}, {18'200'000, 100}, {19 * kSecond, 100}};
  for (const auto& [time, steps] : cases) EXPECT_EQ(track.stepsAt(time)->steps, steps) << time;
  EXPECT_FALSE(track.stepsAt(19'000'001));
}
}  // namespace
