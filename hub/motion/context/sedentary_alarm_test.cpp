#include "hub/motion/context/sedentary_alarm.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
using Alarm = QVRSedentaryAlarmRecord;
using Reported = std::vector<std::pair<u64, Alarm::Type>>;  // the times are minutes since the start

// Settings for a period of an hour with a reminder after 50 minutes. The wearer earns a credit for the period by
// standing for a minute, or by taking 50 steps, within two minutes.
constexpr SedentaryAlarmParams kHour{.period = 3600,
                                     .reminder_interval = 3000,
                                     .auto_reschedule = 1,
                                     .window = 120,
                                     .threshold = 60,
                                     .steps = 50,
                                     .pushes = 50};

struct Day {
  u64 stands_from = 0, stands_until = 0;  // in minutes
  u64 walks_from = 0, walks_until = 0;
  bool in_wheelchair = false;
};

Reported simulate(const Day& day, u64 minutes, u64 start = 1000) {
  QVRSedentaryAlarm alarm;
  alarm.in_wheelchair = day.in_wheelchair;
  alarm.stop();  // must not change the wearer's profile
  alarm.start(kHour, start);
  Reported reported;
  u32 steps = 0;
  for (u64 time = 0; time < minutes * 60'000; time += 2560) {
    const u64 minute = time / 60'000;
    alarm.is_standing = minute >= day.stands_from && minute < day.stands_until;
    if (minute >= day.walks_from && minute < day.walks_until) steps += 4;
    if (const auto now = alarm.update(steps, start + time / 1000)) reported.emplace_back(minute, now->type);
  }
  return reported;
}

TEST(SedentaryAlarm, ReportsTheResultOfEachPeriodOnce) {
  const struct {
    const char* what;
    Day day;
    Reported reported;
  } cases[] = {
      {"sits all day",
       {},
       {{50, Alarm::reminder_while_idle}, {60, Alarm::expired}, {110, Alarm::reminder_while_idle}}},
      {"stands up",
       {.stands_from = 20, .stands_until = 30},
       {{20, Alarm::stand_credit}, {110, Alarm::reminder_while_idle}}},
      {"sits down just before the next period",
       {.stands_from = 55, .stands_until = 60},
       {{50, Alarm::reminder_while_idle}, {55, Alarm::stand_credit}, {110, Alarm::reminder_while_idle}}},
      {"walks",
       {.walks_from = 20, .walks_until = 21},
       {{20, Alarm::stand_credit}, {110, Alarm::reminder_while_idle}}},
      {"only pushes count",
       {.stands_from = 20, .stands_until = 30, .in_wheelchair = true},
       {{50, Alarm::reminder_while_idle}, {60, Alarm::expired}, {110, Alarm::reminder_while_idle}}},
  };
  for (const auto& [what, day, reported] : cases) EXPECT_EQ(simulate(day, 115), reported) << what;
}

TEST(SedentaryAlarm, CanStartAtTimeZero) {
  EXPECT_EQ(simulate({}, 55, 0), (Reported{{50, Alarm::reminder_while_idle}}));
}

TEST(SedentaryAlarm, IgnoresStepsBeforeItsStart) {
  QVRSedentaryAlarm alarm;
  SedentaryAlarmParams ten_steps = kHour;
  ten_steps.steps = 10;
  for (const u64 start : {1000, 2000}) {
    alarm.start(ten_steps, start);
    EXPECT_FALSE(alarm.update(5000, start + 2));
    EXPECT_FALSE(alarm.update(5009, start + 4));
    EXPECT_TRUE(alarm.update(5010, start + 7));
    alarm.stop();
  }
}

TEST(SedentaryAlarm, DoesNotCombineStandingTimeAcrossASensorPause) {
  QVRSedentaryAlarm alarm;
  alarm.start(kHour, 1000);
  alarm.is_standing = true;
  for (const u64 begin : {1000, 2800})  // between 1000 and 2800 seconds, the accelerometer was suspended
    for (u64 time = 0; time < 50'000; time += 2560) EXPECT_FALSE(alarm.update(0, begin + time / 1000));
}

TEST(SedentaryAlarm, IsSilentWhenStopped) {
  QVRSedentaryAlarm alarm;
  alarm.start(kHour, 1000);
  alarm.stop();
  for (u32 i = 0; i < 100; ++i) EXPECT_FALSE(alarm.update(100 * i, 1000 + 60 * i));
}
}  // namespace
