// needs: images/hubfw
// Reports of the floors that the wearer climbs.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/hub/machine.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/sensors/kinds/pressure.h"

namespace {
using soc::kSecond;
using soc::Wrist;

struct Booted : host::HubMachine {
  explicit Booted(soc::Time start) {
    chip.core.run_until(start);
    session.boot();
    driver.start();
  }
};

struct Elevation : testing::Test {
  explicit Elevation(soc::Time start = 0) : machine(start) {}

  template <typename Command>
  void send_command(const Command& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  }
  double height() { return machine.board.wrist.pose(machine.chip.now() * 1e-9).position.z; }  // in metres

  Booted machine;
  host::HubService& motion = machine.driver.service("qvra");
};

struct LaterElevation : Elevation {
  LaterElevation() : Elevation(110 * kSecond) {}
};

TEST_F(Elevation, ReportsClimbedFloors) {
  send_command(Configuration{.step_reports = 1});
  machine.board.start_movements(
      {{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::climbing_stairs, 40}, {Wrist::walking, 30}});
  const double start = height();
  machine.session.run_for(80 * kSecond);
  const auto reports = host::reports_of<StepReport>(motion);
  ASSERT_FALSE(reports.empty());
  const StepReport& reported = reports.back();
  EXPECT_EQ(reported.floors_up, 3u);
  EXPECT_EQ(reported.floors_down, 0u);
  EXPECT_NEAR(reported.ascended / 100.0, height() - start, 0.5);
}

// The host sends the coefficients while the wearer walks on level ground. They change the pressure like a climb of 4 m.
TEST_F(Elevation, NewPressureCoefficientsDoNotCountAsAClimb) {
  send_command(Configuration{.step_reports = 1});
  send_command(GyroBiasFit{});
  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, PressureCompensation{}),
            IoStatus::ok);
  send_command(RequestFilteredAltitude{.only_if_others_do = false});
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 60}});
  machine.session.run_for(15 * kSecond);
  send_command(PressureBiasFit{.offset = -50});
  machine.session.run_for(8 * kSecond);
  // A pause of the vertical filter ends its current segment, which is then reported.
  for (const bool is_off : {true, false}) {
    send_command(RequestFilteredAltitude{.only_if_others_do = is_off});
    machine.session.run_for(kSecond);
  }
  machine.session.run_for(15 * kSecond);
  const auto reports = host::reports_of<StepReport>(motion);
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(reports.back().floors_up, 0u);
  EXPECT_LT(reports.back().ascended, 100u) << "in centimetres";
  for (const auto& segment : host::reports_of<ElevationSegmentReport>(motion))
    ADD_FAILURE() << segment.altitude_change << " m";
}

// A host whose driver restarts sends all its settings again, also while the wearer climbs.
TEST_F(Elevation, RepeatedPressureCoefficientsDoNotInterruptAClimb) {
  send_command(Configuration{.step_reports = 1});
  machine.board.start_movements(
      {{Wrist::lowered, 1}, {Wrist::walking, 5}, {Wrist::climbing_stairs, 20}, {Wrist::walking, 10}});
  const double start = height();
  for (int i = 0; i < 7; ++i) {
    send_command(PressureBiasFit{.offset = -50});
    machine.session.run_for(5 * kSecond);
  }
  const auto reports = host::reports_of<StepReport>(motion);
  ASSERT_FALSE(reports.empty());
  EXPECT_NEAR(reports.back().ascended / 100.0, height() - start, 0.5);
}

// The last alarm tells the host whether the wearer is on stairs now.
TEST_F(Elevation, ReportsTheEndOfAClimbBeforeTheDescentBegins) {
  for (const u32 trigger : {SetAlarm::kClimbStarted, SetAlarm::kClimbEnded})
    send_command(SetAlarm{.trigger = trigger});
  machine.board.start_movements({{Wrist::lowered, 1},
                                 {Wrist::walking, 10},
                                 {Wrist::climbing_stairs, 20},
                                 {Wrist::descending_stairs, 20}});
  machine.session.run_for(50 * kSecond);
  std::vector<u32> triggers;
  for (const auto& alarm : host::reports_of<MotionAlarmReport>(motion)) triggers.push_back(alarm.trigger);
  EXPECT_EQ(triggers,
            (std::vector<u32>{SetAlarm::kClimbStarted, SetAlarm::kClimbEnded, SetAlarm::kClimbStarted}));
}

// Without the right attitude of the hanging arm, gravity would look like a vertical movement.
TEST_F(Elevation, FilteredAltitudeIsRightWhenTheVerticalFilterStartsAgain) {
  send_command(GyroBiasFit{});
  send_command(Configuration{.step_reports = 1});
  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, PressureCompensation{}),
            IoStatus::ok);
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::still, 60}});
  machine.session.run_for(3 * kSecond);
  for (int use = 0; use < 2; ++use) {
    send_command(RequestFilteredAltitude{.only_if_others_do = false});
    machine.session.run_for(6 * kSecond);
    send_command(RequestFilteredAltitude{.only_if_others_do = true});
    machine.session.run_for(kSecond);
  }
  std::vector<float> altitudes;
  for (const auto& report : host::reports_of<HeightReport>(motion))
    if (report.filter_time) altitudes.push_back(report.altitude);
  ASSERT_GT(altitudes.size(), 10u);
  const auto [lowest, highest] = std::ranges::minmax(altitudes);
  EXPECT_LT(highest - lowest, 0.05f);
}

// Without this request, the barometer is off while the wearer rests.
TEST_F(Elevation, FilteredAltitudeIsReportedDuringALongRest) {
  send_command(GyroBiasFit{});
  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, PressureCompensation{}),
            IoStatus::ok);
  send_command(RequestFilteredAltitude{.only_if_others_do = false});
  machine.session.run_for(90 * kSecond);
  motion.reports.clear();
  machine.session.run_for(3 * kSecond);
  EXPECT_FALSE(host::reports_of<HeightReport>(motion).empty());
}

// The host sleeps during a climb, wakes for a reason other than the climb, and receives the report. When the host
// sleeps again, this climb must not wake it. The first scheduled wake-up would only come after three minutes.
TEST_F(LaterElevation, AlreadyReportedClimbDoesNotWakeTheHostAgain) {
  send_command(Configuration{.reports_climbs = 1});
  machine.board.start_movements(
      {{Wrist::lowered, 1}, {Wrist::walking, 5}, {Wrist::climbing_stairs, 30}, {Wrist::walking, 60}});
  machine.driver.stop();
  machine.session.run_for(50 * kSecond);
  machine.driver.start();
  machine.session.run_for(4 * kSecond);
  EXPECT_FALSE(host::reports_of<ClimbReport>(motion).empty());
  machine.driver.stop();
  machine.session.run_for(kSecond);
  machine.session.mailbox.transcript.clear();
  machine.session.run_for(25 * kSecond);
  for (const host::MailboxTransfer& traffic : machine.session.mailbox.transcript)
    ADD_FAILURE() << host::to_text(traffic, machine.session.protocols);
}
}  // namespace
