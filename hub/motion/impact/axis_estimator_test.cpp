#include "hub/motion/impact/axis_estimator.h"

#include <gtest/gtest.h>

namespace {
float along(const float (&axis)[3], Vector3 direction) {
  return std::fabs(dot({axis[0], axis[1], axis[2]}, direction));
}

TEST(AxisEstimator, FindsTheAxisOfAnOscillatingAcceleration) {
  TesselAxisEstimator estimator;
  estimator.start();
  TesselAxisRecord record{};
  u32 count = 0;
  const Vector3 forward = vec3Normalize({1, 2, 0});
  for (u64 time = 5000; time < 60'000'000; time += 5000) {
    const float t = static_cast<float>(time) * 1e-6f;
    // Simulates a slow oscillation: the device rolls a little, and its yaw rate stays below one degree a second.
    const QVRQuaternion attitude = quatFromRotationVector({0.15f * std::sin(0.5f * t), 0, 0});
    const Vector3 rate{0.075f * std::cos(0.5f * t), 0, 0.012f * std::sin(0.7f * t)};
    const DeviceMotionSample motion{.attitude = attitude,
                                    .rotation_rate = rate,
                                    .user_acceleration = 0.3f * std::sin(1.5f * t) * forward,
                                    .time = time};
    if (const auto next = estimator.add(motion)) {
      record = *next;
      ++count;
    }
  }
  EXPECT_NEAR(count, 1200, 2);
  EXPECT_GT(along(record.axis_b, forward), 0.98f);
  EXPECT_GT(along(record.axis_a, {0, 1, 0}), 0.98f);  // the device rolls about x, so gravity changes along y
  EXPECT_LT(record.weight_b, 0.1f);

  DeviceMotionSample shaken{.rotation_rate = {10, 10, 10}, .time = 60'000'000};
  for (u32 i = 0; i < 400; ++i, shaken.time += 5000) record = estimator.add(shaken).value_or(record);
  EXPECT_EQ(record.count_a, 0u);
  EXPECT_EQ(record.combined_weight, 1);
}

TEST(AxisEstimator, AdaptsWhenTheAccelerationChangesDirection) {
  TesselAxisEstimator estimator;
  estimator.start();
  TesselAxisRecord record{};
  for (u64 time = 5000; time < 60'000'000; time += 5000) {
    const float t = static_cast<float>(time) * 1e-6f;
    const Vector3 direction = t < 5 ? Vector3{1, 0, 0} : Vector3{0, 1, 0};
    record = estimator
                 .add({.rotation_rate = {0, 0, 0.012f * std::sin(0.7f * t)},
                       .user_acceleration = 0.3f * std::sin(1.5f * t) * direction,
                       .time = time})
                 .value_or(record);
  }
  EXPECT_GT(record.count_b, 500u);
  EXPECT_GT(along(record.axis_b, {0, 1, 0}), 0.98f);
  EXPECT_FALSE(std::isnan(record.combined_weight));
}
}  // namespace
