#include "hub/motion/context/motion_alarms.h"

#include <gtest/gtest.h>

#include <vector>

#include "common/durations.h"

namespace {
struct MotionAlarms : testing::Test {
  // Adds a record of the activity each second. Returns the numbers of the alarms that fired.
  std::vector<u32> simulate(u32 seconds, u32 activity, u8 moving = 0) {
    std::vector<u32> fired;
    while (seconds-- > 0) {
      now += kSecond;
      const TimedMotionState record{
          .time = now,
          .state = {.activityCode = activity, .valid = valid, .moving = moving, .classifyTime = now}};
      alarms.update(record, [&](u32 trigger, u64) { fired.push_back(trigger); });
    }
    return fired;
  }
  using Fired = std::vector<u32>;

  QVRMotionAlarms alarms;
  u64 now = kSecond;
  u8 valid = 2;
};

TEST_F(MotionAlarms, FireOnceAfterAnUninterruptedDuration) {
  alarms.arm(1, 30 * kSecond);
  EXPECT_EQ(simulate(30, kStill), Fired{});
  EXPECT_EQ(simulate(1, kWalking), Fired{});  // this restarts the duration
  EXPECT_EQ(simulate(30, kStill), Fired{});
  EXPECT_EQ(simulate(60, kStill), Fired{1});
  alarms.arm(1, 30 * kSecond);
  alarms.clear(1);
  alarms.arm(0, 0);  // never fires, because no condition has this number
  alarms.arm(QVRMotionAlarms::kTriggerCount, 0);
  EXPECT_EQ(simulate(60, kStill), Fired{});
}

// Until the first classification, the records contain an initial activity, whatever the wearer does.
TEST_F(MotionAlarms, IgnoreTheActivityBeforeItsFirstClassification) {
  for (const u32 trigger : {SetAlarm::kResting, SetAlarm::kNotInVehicle, SetAlarm::kAlways})
    alarms.arm(trigger, 2 * kSecond);
  valid = 0;
  EXPECT_EQ(simulate(5, kStill), Fired{SetAlarm::kAlways});
  valid = 2;
  EXPECT_EQ(simulate(5, kRidingInVehicle), Fired{});
}

TEST_F(MotionAlarms, DoNotCountGapsInTheRecordsAsDuration) {
  alarms.arm(1, 30 * kSecond);
  alarms.arm(11, 3 * kSecond);
  simulate(10, kRidingInVehicle);
  now += kHour;
  EXPECT_EQ(simulate(10, kRidingInVehicle), Fired{});
  EXPECT_EQ(simulate(20, kStill), Fired{}) << "no ride was long enough";
  now += kHour;
  EXPECT_EQ(simulate(30, kStill), Fired{});
  EXPECT_EQ(simulate(1, kStill), Fired{1});
}

TEST_F(MotionAlarms, Alarm12RequiresARecordWithBothWalkingAndRunning) {
  alarms.arm(12, 5 * kSecond);
  simulate(10, kWalking);
  EXPECT_EQ(simulate(60, kRunning), Fired{});
  alarms.arm(4, 5 * kSecond);
  EXPECT_EQ(simulate(1, kRunning), Fired{4});
}

TEST_F(MotionAlarms, DetectTheEndOfARide) {
  struct {
    const char* what;
    u32 ride, pause, then;
    Fired expected;
  } cases[] = {
      {"a ride and a walk", 20, 5, kWalking, {10}},
      {"a ride and a rest", 20, 0, kStill, {11}},
      {"too short a ride before a walk", 9, 5, kWalking, {}},
      {"too short a ride before a rest", 14, 0, kStill, {}},
      {"a walk much later", 20, 70, kWalking, {}},
  };
  for (const auto& each : cases) {
    alarms = {};
    for (const u32 trigger : {10, 11}) alarms.arm(trigger, 3 * kSecond);
    simulate(each.ride, kRidingInVehicle);
    simulate(each.pause, kCycling);
    EXPECT_EQ(simulate(10, each.then), each.expected) << each.what;
  }
}
}  // namespace
