// needs: images/hubfw
// Detection of falls, and the alerts to the host.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/hub/machine.h"
#include "host/hub/motion_log.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/fall/commands.h"
#include "hub/motion/fall/recorder.h"
#include "hub/motion/fall/referee.h"
#include "hub/motion/fall/reports.h"
#include "hub/sensors/kinds/motion_sensor.h"

namespace {
using soc::kSecond;
using soc::Wrist;

TEST(FallDetection, SendsAnAlert) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  send_command(GyroBiasFit{});  // provides the gyroscope's bias, without which the arm's attitude is unknown
  send_command(Configuration{.log_level = 1, .fall_statistics = 3, .detects_falls = 1});
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 6}, {Wrist::tumbling, 20}});
  machine.session.run_for(10 * kSecond);
  const auto impacts = host::reports_of<ImpactReport>(motion);
  ASSERT_FALSE(impacts.empty());
  EXPECT_EQ(impacts[0].impact.isFall, 1);
  EXPECT_EQ(impacts[0].impact.wristSign, 255)
      << "the x axis points to the hand, also before the host says so";
  EXPECT_EQ(impacts[0].impact.stages, 4) << "only the state machine for cycling has already processed it";
  EXPECT_TRUE(host::reports_of<MotionAlarmReport>(motion).empty()) << "he may get up";

  machine.session.run_for(12 * kSecond);
  const auto alarms = host::reports_of<MotionAlarmReport>(motion);
  ASSERT_EQ(alarms.size(), 1u);
  EXPECT_EQ(alarms[0].trigger, kFallAlarm);
  EXPECT_NEAR(host::reports_of<ImpactReport>(motion).back().impact.fallDistance, 0.8, 0.1);

  // The referee decides whether the state machine for cycling or the general one may send the alert. It logs this
  // decision even if the wearer does not ride a bicycle.
  const auto lines = host::MotionLogReader(machine.session.image).read(motion.reports);
  EXPECT_EQ(std::ranges::count(lines,
                               "QVRHMXFallAlertStateMachineReferee::sendFallAlert fOperatingMode=1,"
                               "fallImpact.fOperatingMode=1,isOtherStateMachineProcessingNearbyImpact=0,"
                               "shouldSendAlert=1,refereeCyclingStateDecision=0"),
            1);
}

TEST(FallDetection, SendsAnAlertWhateverTheWearerWasDoing) {
  constexpr u32 kWorkoutWithoutSteps = 20;
  const struct {
    const char* name;
    u32 workout;
    Wrist::MovementPhase posture, activity;
    FallSettings settings;
  } cases[] = {{"looks at the watch", kNoWorkout, {Wrist::raised, 0.8}, {Wrist::still, 3}, {}},
               {"exercises", kWorkoutWithoutSteps, {Wrist::raised, 0.8}, {Wrist::exercising, 5}, {}},
               {"rides a bicycle",
                kCyclingWorkout,
                {Wrist::forward, 1},
                {Wrist::cycling, 5},
                {.fallPeakMinimum = 45}}};
  for (const auto& [name, workout, posture, activity, settings] : cases) {
    SCOPED_TRACE(name);
    host::HubMachine machine;
    machine.session.boot();
    machine.driver.start();
    host::HubService& motion = machine.driver.service("qvra");
    const auto send_command = [&](const auto& command) {
      EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
    };
    send_command(GyroBiasFit{});
    send_command(Configuration{.fall_statistics = 3, .detects_falls = 1});
    send_command(settings);
    send_command(ActivitySession{.activity = workout, .kind = 0});
    machine.board.start_movements({{Wrist::lowered, 1}, posture, activity, {Wrist::tumbling, 30}});
    machine.session.run_for(35 * kSecond);
    const auto alarms = host::reports_of<MotionAlarmReport>(motion);
    ASSERT_EQ(alarms.size(), 1u);
    EXPECT_EQ(alarms[0].trigger, kFallAlarm);
    EXPECT_NEAR(host::reports_of<ImpactReport>(motion).back().impact.fallDistance, 0.8, 0.1);
  }
}

// This chip's default range is only 8 g.
TEST(FallDetection, MeasuresTheWholeImpactWithABmi262) {
  host::HubMachine machine("hubfw", {}, {.inertial = soc::HubBoardOptions::InertialSensor::bmi262});
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(GyroBiasFit{})).status, IoStatus::ok);
  const Configuration configuration{.fall_statistics = 3, .detects_falls = 1};
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(configuration)).status, IoStatus::ok);
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 5}, {Wrist::tumbling, 20}});
  machine.session.run_for(9 * kSecond);
  const auto impacts = host::reports_of<ImpactReport>(motion);
  ASSERT_FALSE(impacts.empty());
  EXPECT_EQ(impacts[0].impact.isFall, 1);
  EXPECT_GT(impacts[0].impact.peakMagnitude(), 50);
}

TEST(FallDetection, LetsTheHostSelectASmallerRange) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  const Configuration configuration{.fall_statistics = 3, .detects_falls = 1};
  EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(configuration)).status,
            IoStatus::ok);
  host::HubService& accelerometer = machine.driver.service("accel");
  EXPECT_EQ(accelerometer.set(kRange, u32{16}), IoStatus::ok);
  EXPECT_EQ(Reader(accelerometer.get(kRange).data).read<u32>(), 16u);
}

// At rest, the gyroscope is off. Its samples from the movement before must not appear in the recording of an impact.
TEST(FallDetection, RecordsOnlyCurrentRotationRates) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto tell = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  tell(GyroBiasFit{});
  tell(Configuration{.fall_statistics = 3, .detects_falls = 1});
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 5}, {Wrist::still, 30}});
  machine.session.run_for(20 * kSecond);
  const u64 impact = machine.chip.now() / 1000;
  tell(Configuration{.fall_statistics = 3, .simulates_fall = 2, .detects_falls = 1});
  machine.session.run_for(2 * kSecond);
  const auto recorded = host::reports_of<RotationRecording>(motion);
  ASSERT_FALSE(recorded.empty());
  EXPECT_GE(recorded[0].time, impact);
}

// Falls from a bicycle are detected in another way than falls on foot. So the fall detection must register every start
// and pause of a cycling workout, even a pause that immediately follows the start.
TEST(FallDetection, NoticesAPauseRightAfterACyclingWorkoutStarts) {
  using Referee = QVRHMXFallAlertStateMachineReferee;
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  ASSERT_EQ(motion.command(kMotionCommandCode, bytes_of(Configuration{.log_level = 1})).status, IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  motion.reports.clear();
  motion.send(kMotionCommandCode, bytes_of(ActivitySession{.activity = 4, .kind = 0}));
  motion.send(kMotionCommandCode, bytes_of(WorkoutTransition{.transition = Referee::kPaused}));
  machine.session.run_for(10 * soc::kMillisecond);

  std::string transitions;
  for (const std::string& line : host::MotionLogReader(machine.session.image).read(motion.reports))
    if (line.starts_with("QVRHMXFallAlertStateMachineReferee timestamp="))
      transitions += line.substr(line.find("transition=") + 11, 1);
  EXPECT_EQ(transitions, "12");
}

TEST(FallDetection, HostCanDisableDetectionOfBicycleFalls) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
  };
  send_command(Configuration{.log_level = 1});
  send_command(ActivitySession{.activity = 4, .kind = 0});
  send_command(FallSettings{.cyclingMachineControl = FallSettings::kStop});
  const auto lines = host::MotionLogReader(machine.session.image).read(motion.reports);
  EXPECT_EQ(std::ranges::count(lines, "QVRHMXFallAlertStateMachineReferee scheduling stop of cycling SM"), 1);
}
}  // namespace
