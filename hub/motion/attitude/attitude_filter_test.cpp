#include "hub/motion/attitude/attitude_filter.h"

#include <gtest/gtest.h>

#include "hub/motion/attitude/native/simulated_device.h"

namespace {
using soc::Wrist;

struct Attitude : testing::Test {
  Attitude() {
    inputs.start();
    inputs.setGyroInterval(SimulatedWatchMotion::kSampleInterval);
  }
  void track(double seconds) {
    turned.simulate(seconds, [this](const SimulatedWatchMotion::Sample& sample) {
      filter.predict(sample.rate, sample.time);
      inputs.onGyro(sample.rate, sample.time);
      if (!sample.is_slow) return;
      inputs.onAccel(sample.acceleration, sample.time);
      filter.updateGravity();
    });
  }
  void track_at_rest(double seconds) {  // the gyroscope is off
    inputs.enterGyroOff(Quiescence::controller);
    turned.simulate(seconds, [this](const SimulatedWatchMotion::Sample& sample) {
      if (!sample.is_slow) return;
      inputs.onAccel(sample.acceleration, sample.time);
      filter.updateGravity();
      filter.predictQuiescent(Quiescence::controller, sample.time);
      inputs.markQuiescent(Quiescence::controller, sample.time);
    });
  }
  void skip(double seconds) {  // there are no samples
    turned.simulate(seconds, [](const SimulatedWatchMotion::Sample&) {});
  }
  float tilt_error() const { return vec3Norm(vec3Cross(turned.down(), quatDownAxis(filter.attitude()))); }
  float heading() const {
    const Vector3 first = quatRotate(filter.attitude(), {1, 0, 0});
    return std::atan2(first.y, first.x);
  }

  QVRHMXDMInputs inputs;
  QVRAttitudeFilter filter{inputs};
  SimulatedWatchMotion turned{inputs};
};

TEST_F(Attitude, StaysAccurateDuringEverydayMovements) {
  const struct {
    const char* what;
    std::vector<Wrist::MovementPhase> phases;
    float largest_error;  // in radians
  } cases[] = {
      {"at rest", {{Wrist::still, 2}}, 0.001f},
      {"raised and lowered",
       {{Wrist::still, 1}, {Wrist::lowered, 0.7}, {Wrist::still, 1}, {Wrist::raised, 0.7}},
       0.01f},
      {"a walk", {{Wrist::still, 1}, {Wrist::lowered, 1}, {Wrist::walking, 60}}, 0.035f},
      {"a fall", {{Wrist::still, 1}, {Wrist::falling, 1}}, 0.02f},
  };
  for (const auto& [what, phases, largest_error] : cases) {
    inputs.start();
    filter.reset();
    double seconds = 0;
    for (const auto& phase : phases) seconds += phase.seconds;
    turned.set_movements(phases);
    track(seconds);
    EXPECT_TRUE(filter.isReady()) << what;
    EXPECT_LT(tilt_error(), largest_error) << what;
  }
}

TEST_F(Attitude, GravityCorrectsTiltButNotHeading) {
  turned.set_movements({{Wrist::still, 10}});
  track(1);
  const Vector3 tilted{0, 0.3f, -0.954f};
  for (u32 i = 0; i < 16; ++i) inputs.onAccel(tilted, turned.time() + 10'000 * i);
  const float before = heading();
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(filter.updateGravity());
  EXPECT_GT(quatDownAxis(filter.attitude()).y, 0.1f);
  EXPECT_NEAR(heading(), before, 1e-5);
}

TEST_F(Attitude, StaysConstantWhileTheGyroscopeIsOff) {
  turned.set_movements({{Wrist::still, 10}});
  track(1);
  const QVRQuaternion before = filter.attitude();
  track_at_rest(59);
  EXPECT_NEAR(filter.attitude().z, before.z, 1e-4);
  EXPECT_LT(tilt_error(), 0.001f);
}

TEST_F(Attitude, IsRightAgainSoonAfterSamplesWereMissingDuringAMovement) {
  turned.set_movements({{Wrist::still, 1}, {Wrist::lowered, 1}, {Wrist::walking, 10}});
  track(1.2);
  skip(0.6);
  track(3);
  EXPECT_TRUE(filter.isReady());
  EXPECT_LT(tilt_error(), 0.035f);
}

TEST_F(Attitude, IsRightAgainSoonAfterSamplesWereMissingAtRest) {
  turned.set_movements({{Wrist::still, 1}, {Wrist::lowered, 1}, {Wrist::still, 10}});
  track(0.9);
  track_at_rest(0.1);
  skip(2);
  track_at_rest(0.5);
  EXPECT_TRUE(filter.isReady());
  EXPECT_LT(tilt_error(), 0.01f);
}

// During a long walk, the attitude begins with the average of the last seconds.
TEST_F(Attitude, IsRightSoonAfterASuspensionDuringAWalk) {
  inputs.inVehicle = true;
  turned.set_movements({{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::raised, 1}, {Wrist::walking, 5}});
  track(6);
  skip(6);
  track(0.3);
  EXPECT_TRUE(filter.isReady());
  EXPECT_LT(tilt_error(), 0.3f);
}

// Some clients use the attitude even while it is determined again. If the device has not moved, it is still right.
TEST_F(Attitude, DoesNotJumpAfterSamplesWereMissing) {
  turned.set_movements({{Wrist::lowered, 1}, {Wrist::still, 10}});
  track(2);
  skip(0.6);
  track(0.01);
  EXPECT_FALSE(filter.isReady());
  EXPECT_LT(tilt_error(), 0.01f);
}

TEST_F(Attitude, IsNotReadyWithoutTheGyroscopeBias) {
  turned.set_movements({{Wrist::still, 2}});
  inputs.start();
  track(2);
  EXPECT_FALSE(filter.isReady());
}

TEST_F(Attitude, IsNotCorrectedDuringFreeFall) {
  turned.set_movements({{Wrist::still, 10}});
  track(1);
  inputs.enterGyroOff(Quiescence::controller);
  for (u32 i = 0; i < 32; ++i) {
    inputs.onAccel({}, turned.time() + 10'000 * i);
    filter.updateGravity();
  }
  EXPECT_LT(tilt_error(), 0.001f);
}
}  // namespace
