#include "soc/hub/wrist.h"

#include <gtest/gtest.h>

namespace {
using soc::Wrist;

// Integrates acceleration and rotation, as inertial navigation does. Beginning with the first pose, the result must be
// the last pose.
TEST(SimulatedWrist, MeasurementsIntegrateToThePose) {
  const Wrist wrist({{Wrist::still, 0.5},
                     {Wrist::lowered, 0.8},
                     {Wrist::walking, 5},
                     {Wrist::raised, 0.6},
                     {Wrist::falling, 1},
                     {Wrist::forward, 0.5},
                     {Wrist::cycling, 1},
                     {Wrist::climbing_stairs, 2}});
  constexpr double kStep = 1e-4, kGravity = 9.80665;
  Wrist::Pose reckoned = wrist.pose(0);
  soc::Vector speed;
  for (int i = 0; i < 120'000; ++i) {
    const Wrist::Readings readings = wrist.readings_at((i + 0.5) * kStep);
    const soc::Quaternion middle = reckoned.orientation * soc::to_quaternion(kStep / 2 * readings.rotation);
    const soc::Vector pull = soc::rotate(middle, readings.acceleration);
    speed = speed + kStep * kGravity * (soc::Vector{0, 0, -1} - pull);
    reckoned.position = reckoned.position + kStep * speed;
    reckoned.orientation = reckoned.orientation * soc::to_quaternion(kStep * readings.rotation);
  }
  const Wrist::Pose end = wrist.pose(12);
  EXPECT_LT(norm(reckoned.position - end.position), 0.01);
  EXPECT_LT(norm(rotation_vector(inverse(reckoned.orientation) * end.orientation)), 0.001);
}

TEST(SimulatedWrist, AccelerometerMeasuresGravityExceptInFreeFall) {
  const Wrist wrist({{Wrist::still, 1}, {Wrist::lowered, 1}, {Wrist::still, 1}, {Wrist::falling, 1}});
  EXPECT_NEAR(wrist.readings_at(0.5).acceleration.z, -1, 1e-6);
  EXPECT_NEAR(wrist.readings_at(2.5).acceleration.x, 1, 1e-6);
  EXPECT_LT(norm(wrist.readings_at(3.2).acceleration), 1e-3);
  EXPECT_GT(norm(wrist.readings_at(3.37).acceleration), 5);
  EXPECT_NEAR(norm(wrist.readings_at(3.9).acceleration), 1, 1e-6);
}

TEST(SimulatedWrist, PressureDropsWithHeight) {
  const Wrist wrist({{Wrist::lowered, 1}, {Wrist::raised, 1}}, 5);
  // The heights differ by 0.6 m.
  EXPECT_NEAR(wrist.readings_at(6).pressure - wrist.readings_at(8).pressure, 7.2, 0.1);
}

TEST(SimulatedWrist, ClimbingStairsChangesTheHeight) {
  const Wrist wrist({{Wrist::climbing_stairs, 10}, {Wrist::descending_stairs, 5}});
  const double way = (wrist.pose(10).position.z - wrist.pose(0).position.z) / 0.17;
  EXPECT_NEAR(way, wrist.step_count(10), 1);
  EXPECT_EQ(wrist.step_count(15), 25u);
}

TEST(SimulatedWrist, StaysUpstairsWhenTheArmMoves) {
  const Wrist wrist(
      {{Wrist::lowered, 1}, {Wrist::climbing_stairs, 20}, {Wrist::raised, 1}, {Wrist::lowered, 1}});
  EXPECT_NEAR(wrist.pose(23).position.z, wrist.pose(21).position.z, 0.1);
}
}  // namespace
