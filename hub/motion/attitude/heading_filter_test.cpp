#include "hub/motion/attitude/heading_filter.h"

#include <gtest/gtest.h>

#include "hub/motion/attitude/native/simulated_device.h"

namespace {
using soc::Wrist;

struct HeadingTest : testing::Test {
  HeadingTest() {
    inputs.start();
    inputs.setGyroInterval(SimulatedWatchMotion::kSampleInterval);
    calibrate_compass(kConfirmedFit, 0.9f);
  }

  void calibrate_compass(CalibrationSource source, float confidence) {
    CompassCalibration next = identity_calibration();
    next.source = source;
    next.confidence = confidence;
    for (u32 i = 0; i < 3; ++i) next.matrix[i][i] = 1 / kField;
    filter.onCompassCalibration(next);
    inputs.magCalibration = next;
  }

  // Passes the sensors' samples to the filter. The compass has half as many samples as the gyroscope.
  void track(double seconds) {
    turned.simulate(seconds, [&](const SimulatedWatchMotion::Sample& sample) {
      filter.predict(sample.rate, sample.time);
      inputs.onGyro(sample.rate, sample.time);
      if (!sample.is_slow) return;
      inputs.onAccel(sample.acceleration, sample.time);
      filter.updateGravity();
      inputs.magRing.push(sample.field);
      inputs.disturbance = vec3Norm(inputs.calibrated(sample.field)) - 1;
      inputs.magnetometerValid = true;
      was_corrected = filter.updateMagneticField(sample.field, sample.time);
    });
  }
  // Returns the heading's error in degrees.
  double error() { return std::remainder(filter.heading().degrees - turned.heading(), 360); }

  static constexpr float kField = 50;
  HeadingInputs inputs;
  QVRHeadingFilter filter{inputs};
  SimulatedWatchMotion turned{inputs};
  bool was_corrected = false;
};

TEST_F(HeadingTest, FindsNorthAndKeepsIt) {
  turned.set_movements(
      {{Wrist::still, 2}, {Wrist::lowered, 1}, {Wrist::walking, 60}, {Wrist::raised, 1}, {Wrist::still, 3}});
  track(1);
  EXPECT_NEAR(error(), 0, 1);
  EXPECT_TRUE(was_corrected);
  track(64);
  EXPECT_NEAR(error(), 0, 3);
  EXPECT_LT(filter.heading().accuracy, 20);
  inputs.headingFlip = false;
  EXPECT_NEAR(std::fabs(error()), 180, 3);
}

TEST_F(HeadingTest, UsesTheCompassOnlyIfItIsCalibrated) {
  const struct {
    CalibrationSource source;
    float confidence;
    bool is_trusted;
  } cases[] = {
      // A calibration of the source kTurnedAboutOneAxis is only valid in the attitude in which the device was
      // calibrated. The calibrations of this test do not contain this attitude.
      {kUncalibrated, 1, false},    {kTurnedAboutOneAxis, 0.9f, false}, {kFirstEstimate, 0.2f, false},
      {kFirstEstimate, 0.3f, true}, {kConfirmedFit, 0.5f, false},       {kConfirmedFit, 0.6f, true},
  };
  turned.set_movements({{Wrist::still, 60}});
  for (const auto& [source, confidence, is_trusted] : cases) {
    filter.reset();
    calibrate_compass(source, confidence);
    track(1);
    EXPECT_EQ(was_corrected, is_trusted) << source << " " << confidence;
  }
}

TEST_F(HeadingTest, IsDeterminedAgainAfterABetterCalibration) {
  turned.set_movements({{Wrist::still, 60}});
  calibrate_compass(kFirstEstimate, 0.5f);
  // A calibration with a wrong offset falsifies the heading.
  for (u32 i = 0; i < 2; ++i) inputs.magCalibration.matrix[3][i] = i ? 0.5f : 0;
  track(2);
  EXPECT_GT(std::fabs(error()), 20);
  calibrate_compass(kConfirmedFit, 0.9f);
  track(0.1);
  EXPECT_NEAR(error(), 0, 1);
}

TEST_F(HeadingTest, IgnoresTheCompassAfterVisualLocalization) {
  turned.set_movements({{Wrist::still, 200}});
  calibrate_compass(kFirstEstimate, 0.9f);
  track(1);
  const QVRQuaternion seen = quatFromRotationVector({0, 0, 40 * kRadiansPerDegree});
  EXPECT_TRUE(filter.updateVisualLocalization(1e-6f, turned.time(), seen));
  EXPECT_NEAR(std::fabs(error()), 40, 1);
  EXPECT_FALSE(filter.updateMagneticField({kField, 0, 0}, turned.time() - 10'000)) << "it came late";
  track(59);
  EXPECT_TRUE(filter.hasRecentVisualLocalization());
  EXPECT_NEAR(std::fabs(error()), 40, 1);
  track(20);
  EXPECT_FALSE(filter.hasRecentVisualLocalization());
  EXPECT_LT(std::fabs(error()), 5);

  calibrate_compass(kConfirmedFit, 0.9f);  // now the compass overrules a visual localisation that differs
  track(0.1);
  EXPECT_TRUE(filter.updateVisualLocalization(1e-6f, turned.time(), seen));
  EXPECT_LT(std::fabs(error()), 5);
}

TEST_F(HeadingTest, FollowsTheCourseOfTheVehicle) {
  turned.set_movements({{Wrist::still, 3000}});
  track(1);
  const CourseOverGround course{.direction = 200, .direction_accuracy = 10, .speed = 5, .speed_accuracy = 1};
  // The device is not mounted: its orientation in the vehicle is unknown.
  EXPECT_FALSE(filter.updateCourse(course));
  EXPECT_FALSE(filter.isInCourseMode());

  const MotionStateRecord mounted{.valid = 2, .mounted = 1, .mounted_valid = 1, .fastTravel = 1};
  inputs.applyVehicleState(mounted);
  EXPECT_FALSE(filter.updateCourse({200, 50, 5, 1}));  // the course is too inaccurate
  EXPECT_FALSE(filter.isInCourseMode());
  EXPECT_TRUE(filter.updateCourse(course));
  EXPECT_TRUE(filter.isInCourseMode());
  EXPECT_NEAR(filter.heading().degrees, 200, 1);

  const MotionStateRecord on_foot{.activityCode = kWalking, .valid = 2};
  filter.exitCourseMode(mounted);
  EXPECT_TRUE(filter.isInCourseMode());
  inputs.applyVehicleState(on_foot);
  filter.exitCourseMode(on_foot);
  EXPECT_FALSE(filter.isInCourseMode());
}
}  // namespace
