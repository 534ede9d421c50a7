#include "hub/motion/attitude/field_monitor.h"

#include <gtest/gtest.h>

namespace {
struct MagneticField : testing::Test {
  MagneticField() {
    inputs.magCalibration = identity_calibration();
    for (u32 i = 0; i < 3; ++i) inputs.magCalibration.matrix[i][i] = 1 / 50.0f;
    inputs.magCalibration.source = kConfirmedFit;
    inputs.magCalibration.confidence = 0.9f;
    monitor.restart();
  }
  // Passes a field of constant strength to the monitor. Returns whether the compass may be used at the end.
  bool measure(double seconds, float strength, bool turns) {
    inputs.minHistoryW = turns ? 0.9f : 1;
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end; time += 10'000)
      monitor.update({strength, 0, 0}, time, 2400);
    return inputs.magnetometerValid;
  }
  u64 time = 10'000;
  HeadingInputs inputs;
  MagneticFieldMonitor monitor{inputs};
};

TEST_F(MagneticField, IsTrustedIfConstantWhileTheDeviceTurns) {
  EXPECT_FALSE(measure(3, 50, false));
  EXPECT_TRUE(measure(3, 50, true));
  EXPECT_TRUE(measure(3, 51, false));
  EXPECT_FALSE(measure(3, 65, false));  // a magnetic object is near
  EXPECT_TRUE(measure(5, 51, false));   // the magnetic object is gone
  EXPECT_FALSE(measure(3, 65, true));
  EXPECT_FALSE(measure(5, 51, false));  // trust is lost until the device turns again
}

TEST_F(MagneticField, IsDistrustedIfItRisesOrFallsTooFar) {
  constexpr float kStep = 0.05f;  // in microtesla within 10 ms
  u32 samples[2]{};
  for (const bool rises : {false, true}) {
    monitor.restart();
    float strength = rises ? 47.5f : 52.5f;
    ASSERT_TRUE(measure(3, strength, true));
    while (measure(0.01, strength += rises ? kStep : -kStep, true)) ++samples[rises];
  }
  EXPECT_NEAR(samples[0], 76, 3);
  EXPECT_EQ(samples[0], samples[1]);
}

// The field that was measured for an earlier client must not reach a later one.
TEST_F(MagneticField, IsMeasuredAgainAfterARestart) {
  ASSERT_TRUE(measure(3, 50, true));
  EXPECT_TRUE(inputs.magRing.is_full());
  monitor.restart();
  EXPECT_EQ(inputs.magRing.count(), 0u);
  EXPECT_FALSE(measure(3, 50, false));  // the device must turn before the field is trusted again
}

TEST_F(MagneticField, IsAcceptedWithoutACheckIfTheCalibrationIsUnconfirmed) {
  inputs.magCalibration.source = kFirstEstimate;
  EXPECT_TRUE(measure(3, 80, false));
}
}  // namespace
