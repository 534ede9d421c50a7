#include "hub/motion/compass/calibrator.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "common/durations.h"

namespace {
constexpr Vector3 kDevice{110, -220, 55};  // the device's own magnetic field
constexpr float kEarth = 48;

struct CompassCalibratorTest : testing::Test {
  CompassCalibratorTest() {
    calibrator.start(
        {.is_found = true},
        [](void* test, const CompassCalibration& calibration) {
          static_cast<CompassCalibratorTest*>(test)->published.push_back(calibration);
        },
        this);
  }

  void measure(Vector3 direction, float device = 1) {
    std::normal_distribution<float> error(0, 0.3f);
    time += 10'000;
    calibrator.onAccelSample({{0.05f * error(random), 0, -1}, time});
    calibrator.on_compass_sample({.field = kEarth * direction + device * kDevice +
                                           Vector3{error(random), error(random), error(random)},
                                  .time = time});
  }
  // Turns the device slowly in all directions.
  void turn(double seconds, float device = 1) {
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end;) {
      const float t = static_cast<float>(time) * 1e-6f, z = std::sin(0.37f * t), r = std::sqrt(1 - z * z);
      measure({r * std::cos(2 * t), r * std::sin(2 * t), z}, device);
    }
  }

  std::mt19937 random{1};
  u64 time = 1'000'000;
  QVRCompassCalibrator calibrator;
  std::vector<CompassCalibration> published;
};

TEST_F(CompassCalibratorTest, FindsTheDevicesOwnField) {
  turn(30);
  ASSERT_FALSE(published.empty());
  EXPECT_EQ(published.front().source, kFirstEstimate);
  const CompassCalibration& last = published.back();
  EXPECT_EQ(last.source, kConfirmedFit);
  EXPECT_GT(last.confidence, 0.8f);
  EXPECT_LT(vec3Norm(hard_iron_offset(last) - kDevice), 1);
  EXPECT_NEAR(earth_field_strength(last), kEarth, 1);
}

TEST_F(CompassCalibratorTest, RestartsAfterATooStrongField) {
  turn(30);
  published.clear();
  for (int i = 0; i < 10; ++i) measure({1, 0, 0}, 100);
  ASSERT_EQ(published.size(), 1u);
  EXPECT_EQ(published[0].source, kUncalibrated);
  EXPECT_EQ(published[0].resets, 1);
  turn(4.8, 1.2f);  // the calibrator pauses after a reset, in case the disturbance is short
  EXPECT_EQ(published.size(), 1u);
  turn(30, 1.2f);
  EXPECT_EQ(published.back().source, kConfirmedFit);
  EXPECT_LT(vec3Norm(hard_iron_offset(published.back()) - 1.2f * kDevice), 1);
}

TEST_F(CompassCalibratorTest, DoesNotMixSamplesFromBeforeAndAfterARestart) {
  turn(30);
  for (int i = 0; i < 10; ++i) measure({1, 0, 0}, 100);
  published.clear();
  turn(8);
  ASSERT_FALSE(published.empty());
  EXPECT_LT(vec3Norm(hard_iron_offset(published.front()) - kDevice), 5);
}

TEST_F(CompassCalibratorTest, IgnoresSamplesOfADeviceThatDoesNotTurn) {
  for (int i = 0; i < 10'000; ++i) measure({0, 0.6f, -0.8f});
  EXPECT_TRUE(published.empty());
}

TEST(CalibrationHistory, RejectsACalibrationThatContradictsAllEarlierOnes) {
  const auto fit = [](Vector3 offset, float radius, float residual) {
    CompassCalibration made = identity_calibration();
    for (u32 i = 0; i < 3; ++i) {
      made.matrix[i][i] = 1 / radius;
      made.matrix[3][i] = -offset[i] / radius;
    }
    made.source = kConfirmedFit;
    made.spread = 0.5f;
    made.variance = 0;
    made.residual = residual;
    score(made, kEarth);
    return made;
  };
  CalibrationHistory history;
  u64 time = kMinute;
  EXPECT_TRUE(history.add_fit(fit({10, 0, 0}, 48, 0.5f), time));
  for (int i = 0; i < 4; ++i) history.add_fit(fit({12, 0, 0}, 49, 0.4f), time += kMinute);
  EXPECT_NEAR(hard_iron_offset(history.current()).x, 12, 0.1);
  // This fit is as good as the previous ones, but does not agree with any of them.
  EXPECT_FALSE(history.add_fit(fit({30, 0, 0}, 48, 0.5f), time += kMinute));
  EXPECT_NEAR(hard_iron_offset(history.current()).x, 12, 0.1);

  const CompassCalibration weak = fit({50, 0, 0}, 49, 2.5f);
  EXPECT_FALSE(history.add_fit(weak, time += kMinute));
  history.clear(false);
  history.clear_current_calibration();
  EXPECT_TRUE(history.add_fit(weak, time += kMinute));  // better than no calibration
}
}  // namespace
