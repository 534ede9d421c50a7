// needs: images/hubfw
// Alarms with which the motion algorithms wake a sleeping host.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/hub/machine.h"
#include "host/hub/motion_log.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/context/sedentary_alarm.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"

namespace {
using soc::kSecond;
using soc::Wrist;

struct Booted : host::HubMachine {
  Booted() {
    session.boot();
    driver.start();
  }
};

struct MotionAlarms : testing::Test {
  IoStatus send_command(const auto& command) {
    return motion.command(kMotionCommandCode, bytes_of(command)).status;
  }

  Booted machine;
  host::HubService& motion = machine.driver.service("qvra");
};

TEST_F(MotionAlarms, WakeTheHostExactlyOnceDuringAWalk) {
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::still, 5}, {Wrist::walking, 100}});
  EXPECT_EQ(send_command(SetAlarm{.trigger = SetAlarm::kWalking, .duration = 5 * kSecond / 1000}),
            IoStatus::ok);
  machine.session.run_for(kSecond);
  machine.driver.stop();
  motion.reports.clear();
  machine.session.run_for(30 * kSecond);
  machine.driver.start();  // the host reads the stored reports
  machine.session.run_for(kSecond);
  EXPECT_EQ(std::ranges::count_if(motion.reports, &host::HubReport::has_woken_host), 1);
  const auto waking = std::ranges::find_if(motion.reports, &host::HubReport::has_woken_host);
  ASSERT_NE(waking, motion.reports.end());
  const auto reason = Reader(waking->data).read<ShortReport>();
  EXPECT_EQ(reason.code, ShortReport::kWakeRequest);
  EXPECT_EQ(reason.value, 1);
  const auto alarms = host::reports_of<MotionAlarmReport>(motion);
  ASSERT_EQ(alarms.size(), 1u);
  EXPECT_EQ(alarms[0].trigger, SetAlarm::kWalking);
  EXPECT_FALSE(alarms[0].is_host_awake);
}

// While the accelerometer is suspended, nothing is known about the wearer, so the resting time starts again.
TEST_F(MotionAlarms, SuspendingTheAccelerometerResetsTheWearersRestingTime) {
  constexpr u32 kSuspended = 53, kDuration = 30;  // `kDuration` in seconds
  host::HubService& accelerometer = machine.driver.service("accel");
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::still, 1000}});
  EXPECT_EQ(send_command(SetAlarm{.trigger = SetAlarm::kResting, .duration = kDuration * kSecond / 1000}),
            IoStatus::ok);
  machine.session.run_for(20 * kSecond);
  EXPECT_EQ(accelerometer.set(kSuspended, u32{1}), IoStatus::ok);
  machine.session.run_for(60 * kSecond);
  EXPECT_EQ(accelerometer.set(kSuspended, u32{0}), IoStatus::ok);
  machine.session.run_for((kDuration - 1) * kSecond);
  EXPECT_TRUE(host::reports_of<MotionAlarmReport>(motion).empty());
  machine.session.run_for(5 * kSecond);
  EXPECT_EQ(host::reports_of<MotionAlarmReport>(motion).size(), 1u);
}

TEST_F(MotionAlarms, StandReminderWakesTheHostAndThenRewardsAWalk) {
  using Alarm = QVRSedentaryAlarmRecord;
  machine.board.start_movements(
      {{Wrist::raised, 1}, {Wrist::still, 25}, {Wrist::lowered, 1}, {Wrist::walking, 60}});
  EXPECT_EQ(send_command(SedentaryAlarmParams{.period = 120,
                                              .reminder_interval = 20,
                                              .auto_reschedule = 1,
                                              .window = 60,
                                              .threshold = 60,
                                              .steps = 20}),
            IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(25 * kSecond);
  machine.driver.start();
  machine.session.run_for(25 * kSecond);
  EXPECT_EQ(std::ranges::count_if(motion.reports, &host::HubReport::has_woken_host), 1);
  const auto reports = host::reports_of<SedentaryReport>(motion);
  ASSERT_EQ(reports.size(), 2u);
  EXPECT_EQ(reports[0].type, Alarm::reminder_while_idle);
  EXPECT_NEAR(reports[0].time_to_period_start, -20, 3);
  EXPECT_EQ(reports[1].type, Alarm::stand_credit);
}

TEST_F(MotionAlarms, TheStandReminderLogsTheNumberOfTheWorkout) {
  EXPECT_EQ(send_command(Configuration{.log_level = 1}), IoStatus::ok);
  EXPECT_EQ(send_command(ActivitySession{.activity = 13, .kind = 0}), IoStatus::ok);
  EXPECT_EQ(send_command(SedentaryAlarmParams{.period = 120}), IoStatus::ok);
  machine.session.run_for(kSecond / 10);
  const auto lines = host::MotionLogReader(machine.session.image).read(motion.reports);
  EXPECT_TRUE(std::ranges::count(lines, "[SedentaryTimerTriage], startTimer fCurrActivityOverride,13."))
      << testing::PrintToString(lines);
}
}  // namespace
