#include "hub/motion/attitude/gyro_bias_estimator.h"

#include <gtest/gtest.h>

#include <random>

namespace {
constexpr u64 kInterval = 20'000;

struct GyroBiasTest : testing::Test {
  // Passes noisy samples to the estimator. Returns whether it used any of them.
  bool measure(double seconds, Vector3 rate, float noise = 0.0005f) {
    bool is_used = false;
    std::normal_distribution<float> error(0, noise);
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += kInterval)
      is_used |= estimator.onGyro(rate + Vector3{error(random), error(random), error(random)}, time);
    return is_used;
  }
  float error() const { return maxAbsComponent(estimator.bias() - kBias); }

  static constexpr Vector3 kBias{0.01f, -0.02f, 0.005f}, kByTemperature{0.008f, -0.015f, 0};
  std::mt19937 random{1};
  u64 time = kInterval;
  QVRGyroBiasEstimator estimator;
};

TEST_F(GyroBiasTest, IsMeasuredWhileTheDeviceLiesStill) {
  // The estimator first needs the part of the bias that depends on the temperature.
  EXPECT_FALSE(measure(1, kBias));
  EXPECT_FALSE(estimator.is_ready());
  estimator.setTemperatureBias(kByTemperature, false, 0.017f);
  EXPECT_NEAR(error(), 0.005f, 1e-6);
  EXPECT_TRUE(measure(0.1, kBias));
  EXPECT_TRUE(estimator.is_ready());
  measure(5, kBias);
  EXPECT_LT(error(), 0.0005f);
  EXPECT_TRUE(estimator.has_converged());
  EXPECT_LT(estimator.biasUncertainty(), 0.2f);
}

TEST_F(GyroBiasTest, IsNotMeasuredWhileTheDeviceMoves) {
  const struct {
    const char* what;
    Vector3 rate;
    float noise;
    bool relaxed, is_used;
  } cases[] = {
      {"shaken", kBias, 0.003f, false, false},
      {"turned slowly", {0.2f, 0.2f, 0.2f}, 0.0005f, false, false},
      {"turned slowly, after long rest", {0.2f, 0.2f, 0.2f}, 0.0005f, true, true},
      {"turned around one axis", {0.2f, 0, 0}, 0.0005f, false, true},
  };
  for (const auto& [what, rate, noise, relaxed, is_used] : cases) {
    estimator = {};
    estimator.setTemperatureBias({}, false, 0.017f);
    estimator.set_relaxed_mean_allowed(relaxed);
    EXPECT_EQ(measure(2, rate, noise), is_used) << what;
  }
  // The device turned about the x axis, so only the biases of the other axes were measured.
  EXPECT_EQ(estimator.measured_bias().x, 0);
}

TEST_F(GyroBiasTest, KeepsBiasForHalfAnHourWithoutSamples) {
  estimator.setTemperatureBias(kByTemperature, false, 0.017f);
  measure(5, kBias);
  const Vector3 learnt = estimator.measured_bias();
  estimator.reset(1'799'999'999);
  EXPECT_EQ(estimator.measured_bias(), learnt);
  EXPECT_FALSE(estimator.is_ready());
  estimator.reset(1'800'000'000);
  EXPECT_EQ(estimator.measured_bias(), Vector3());
}
}  // namespace
