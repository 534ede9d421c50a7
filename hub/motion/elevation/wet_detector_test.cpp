#include "hub/motion/elevation/wet_detector.h"

#include <gtest/gtest.h>

#include <random>

namespace {
struct WetDetector : testing::Test {
  // Simulates a pressure that depends on the acceleration, with an evaluation after every 2.56 seconds. Returns whether
  // the detector considers the device wet.
  bool swim(u32 evaluations, Vector3 pascals_per_g, float noise = 2) {
    std::normal_distribution<float> error(0, noise);
    for (; evaluations; --evaluations) {
      for (const u64 end = time + 2'560'000; time < end; time += 20'000) {
        const float t = static_cast<float>(time) * 1e-6f;
        const Vector3 acceleration{std::sin(2 * t), std::sin(3 * t), std::cos(2.5f * t)};
        axes.push(acceleration.x, acceleration.y, acceleration.z, time + 18'000);
        if (time % 40'000 == 0)
          pressure.add(101'000 + dot(pascals_per_g, acceleration) + error(random), time);
      }
      detector.update(pressure, {axes, 20'000, time, y_sign_away_from_thumb}, true);
    }
    return detector.is_wet();
  }

  std::mt19937 random{1};
  u64 time = 3'600'000'000;
  float y_sign_away_from_thumb = 1;
  QVRAxisWindows axes{50};
  QVRPressureSmoother pressure;
  QVRBarometerWetDetector detector;
};

TEST_F(WetDetector, DetectsWaterIfPressureDependsOnTheAngleOfTheArm) {
  EXPECT_FALSE(swim(10, {}));
  EXPECT_FALSE(swim(10, {0, 0, 50}));   // the pressure follows another axis
  EXPECT_FALSE(swim(10, {0, -50, 0}));  // the pressure has the opposite sign
  EXPECT_FALSE(swim(10, {0, 50, 0}, 60));
  EXPECT_TRUE(swim(9, {0, 50, 0}));
  EXPECT_TRUE(swim(130, {}));
  EXPECT_FALSE(swim(15, {}));  // the device has dried
}

TEST_F(WetDetector, DetectsWaterIfTheCrownIsOnTheLeft) {
  y_sign_away_from_thumb = -1;  // the y axis has the opposite direction
  EXPECT_FALSE(swim(10, {0, 50, 0}));
  EXPECT_TRUE(swim(10, {0, -50, 0}));
}
}  // namespace
