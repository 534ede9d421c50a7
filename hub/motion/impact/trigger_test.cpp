#include "hub/motion/impact/trigger.h"

#include <gtest/gtest.h>

#include "hub/motion/core/log.h"

namespace {
struct CarCrash : testing::Test {
  // Applies an acceleration in g, which is given in the reference frame. Returns how often the trigger fires.
  u32 push(double seconds, Vector3 acceleration) {
    const Vector3 measured = quatRotate(quatConjugate(kAttitude), acceleration + Vector3{0, 0, -1});
    u32 count = 0;
    for (const u64 end = time + static_cast<u64>(seconds * 1e6); time < end;) {
      time += 1250;
      if (time % 5000 == 0) trigger.add_motion({.attitude = kAttitude, .time = time});
      if (const auto fired = trigger.add_acceleration({measured, time})) {
        result = *fired;
        ++count;
      }
    }
    return count;
  }

  const QVRQuaternion kAttitude = quatFromRotationVector({0.4f, -0.3f, 0.8f});
  u64 time = 1'000'000;
  ImpactTrigger trigger;
  TesselTriggerResult result{};
};

TEST_F(CarCrash, IsALargeHorizontalChangeOfSpeed) {
  const struct {
    const char* what;
    double seconds;
    Vector3 acceleration;
    u8 path;  // expected TesselTriggerResult::path; 0: no crash
  } cases[] = {
      {"braking", 2, {0.9f, 0, 0}, 0},
      {"a fall", 1, {0, 0, 1}, 0},
      {"a long push", 0.4, {0, 1.1f, 0}, 1},
      {"a hard blow", 0.0125, {17, 0, 0}, 2},
      {"a blow that hardly moves it", 0.00125, {17, 0, 0}, 0},
      {"a blow against something solid", 0.05, {0, -30, 0}, 1},
  };
  for (const auto& [what, seconds, acceleration, path] : cases) {
    push(2, {});
    result = {};
    EXPECT_EQ(push(seconds, acceleration) + push(0.7, {}), path ? 1u : 0u) << what;
    EXPECT_EQ(result.path, path) << what;
  }
}

TEST_F(CarCrash, IsNotDetectedAfterAGapInTheSamples) {
  push(0.8, {});
  trigger.force(8);
  time += 10'000;
  EXPECT_EQ(push(0.8, {2, 0, 0}), 0u);
  EXPECT_GE(push(0.3, {2, 0, 0}), 1u);
  EXPECT_EQ(result.forced, 0) << "a gap also cancels a simulated crash";
}

// The attitude is 0.2 s newer than the only sample, which is therefore discarded.
TEST_F(CarCrash, ResetLogsOnlySamplesThatAreStillQueued) {
  struct {
    static bool is_log_enabled() { return true; }
    void publish(const MotionLogChunk& chunk) { words += chunk.count; }
    u32 words = 0;
  } log;
  QVR_log_drain(log);
  log.words = 0;
  trigger.add_motion({.time = time + 200'000});
  trigger.add_acceleration({{}, time});
  QVR_log_drain(log);
  EXPECT_EQ(log.words, 10u) << "a line about the sample and one about the attitude, with five words each";
}

TEST_F(CarCrash, CanBeSimulatedByTheHost) {
  push(2, {});
  trigger.force(8);
  EXPECT_EQ(push(0.1, {}), 1u);
  EXPECT_EQ(result.path, 8);
  EXPECT_EQ(result.forced, 1);
  EXPECT_EQ(push(2, {}), 0u);
}
}  // namespace
