#include "hub/motion/activity/sessions.h"

#include <gtest/gtest.h>

#include "common/durations.h"

namespace {
constexpr u64 kEpoch = 2'560'000;

struct Sessions {
  void simulate(u32 epochs, u32 code, bool has_posture = false) {
    for (u32 i = 0; i < epochs; ++i) {
      now += kEpoch;
      const u64 reported = sessions.report().time;
      sessions.add({now, code}, has_posture, pace, now);
      reports += sessions.report().time != reported && sessions.report().time;
    }
  }
  void walk(u32 intervals, u16 decimetres, u16 hundredths) {
    for (u32 i = 0; i < intervals; ++i) {
      pace.distance.push(decimetres);
      pace.active.push(hundredths);
      now += 4 * kEpoch;
      sessions.add_pace(now, pace);
    }
  }

  ActivitySessions sessions;
  PaceHistory pace;
  u64 now = 100 * kSecond;
  int reports = 0;
};

TEST(ActivitySessions, StartTimeIsWhenTheActivityBegan) {
  Sessions s;
  s.simulate(5, kWalking);
  const u64 start = s.now + kEpoch;
  s.simulate(10, kRunning);
  EXPECT_EQ(s.sessions.report().code, 0u);
  s.simulate(30, kRunning);
  EXPECT_EQ(s.sessions.report().code, kRunning);
  EXPECT_EQ(s.sessions.report().start, start);
  EXPECT_EQ(s.reports, 1);
  s.simulate(12, kStill);
  EXPECT_EQ(s.sessions.report().code, 0u);
}

TEST(ActivitySessions, AreReportedEveryMinuteDuringCycling) {
  Sessions s;
  const u64 start = s.now + kEpoch - 17 * kSecond;
  for (int i = 0; i < 6; ++i) {
    s.simulate(1, kCycling);
    s.simulate(1, kMoving);
  }
  EXPECT_EQ(s.sessions.report().start, start);
  s.simulate(21, kCycling);
  EXPECT_EQ(s.reports, 1);
  s.simulate(1, kCycling);
  EXPECT_EQ(s.reports, 2);
}

TEST(ActivitySessions, LongTimeInWalkingPostureIsReportedAsExercise) {
  Sessions s;
  const u64 start = s.now + kEpoch;
  s.simulate(44, kWalking, true);
  EXPECT_EQ(s.sessions.report().code, kExercise);
  EXPECT_EQ(s.sessions.report().start, start);
}

TEST(ActivitySessions, WalkingSessionRequiresAMinimumSpeed) {
  const struct {
    u16 decimetres;  // distance walked in 10.24 seconds
    u32 minutes;
    u32 code;
  } cases[] = {{130, 8, kWalking}, {110, 8, 0}, {110, 13, kWalking}, {80, 20, 0}};
  for (const auto [decimetres, minutes, code] : cases) {
    Sessions s;
    s.pace.is_active = true;
    s.walk(minutes * 6, decimetres, 1000);
    s.simulate(1, kWalking);
    EXPECT_EQ(s.sessions.report().code, code) << decimetres << " dm, " << minutes << " min";
  }
}

TEST(ActivitySessions, UseTheHostsMinimumSpeedAndDurationForWalks) {
  Sessions s;
  s.pace.is_active = true;
  s.sessions.configure({60, 50, 1.5f});
  s.walk(6, 80, 1000);
  s.simulate(1, kWalking);
  EXPECT_EQ(s.sessions.report().code, kWorkoutWalk);
  s.sessions.configure({});
  s.simulate(1, kWalking);
  EXPECT_EQ(s.sessions.report().code, 0u);
}
}  // namespace
