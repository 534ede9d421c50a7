// needs: images/hubfw
// Reports of the wearer raising and lowering the wrist.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/motion/gesture/protocol.h"

namespace {
using soc::kSecond;
using soc::WatchPlacement, soc::Wrist;
using States = std::vector<int>;

struct Booted : host::HubMachine {
  Booted() : HubMachine("hubfw") {
    session.boot();
    driver.start();
  }
};

struct Gestures : testing::Test, Booted {
  Gestures() { start_movements(); }

  void start_movements() {
    board.start_movements({{Wrist::lowered, 1},
                           {Wrist::still, 3},
                           {Wrist::raised, 0.8},
                           {Wrist::still, 3},
                           {Wrist::lowered, 0.8},
                           {Wrist::still, 10}});
  }

  IoStatus send_command(const auto& command) {
    return gestures.command(kGestureCommandCode, bytes_of(command)).status;
  }
  States states() {
    States states;
    for (const auto& report : gestures.reports)
      states.push_back(Reader(report.data).read<GestureReport>().state);
    return states;
  }
  GestureReport last() { return Reader(gestures.reports.back().data).read<GestureReport>(); }

  host::HubService& gestures = driver.service("gesture");
};

TEST_F(Gestures, RaisedWristIsReportedOnlyIfTheGestureMayWakeTheHost) {
  session.run_for(12 * kSecond);
  EXPECT_EQ(states(), (States{5}));

  board.start_movements({{Wrist::still, 3},
                         {Wrist::raised, 0.8},
                         {Wrist::still, 3},
                         {Wrist::lowered, 0.8},
                         {Wrist::still, 10}});
  gestures.reports.clear();
  EXPECT_EQ(
      send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1}),
      IoStatus::ok);
  session.run_for(12 * kSecond);
  EXPECT_EQ(states(), (States{2, 3, 5}));
  EXPECT_EQ(last().raises, 2);
  EXPECT_EQ(last().drops, 2);
  EXPECT_NEAR(last().time, gestures.reports.back().time, 100'000) << "when it was lowered";
}

TEST_F(Gestures, AreRecognisedHoweverTheWatchIsWorn) {
  EXPECT_EQ(
      send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1}),
      IoStatus::ok);
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      EXPECT_EQ(send_command(WristOrientation{.wrist = arm == WatchPlacement::right,
                                              .crown = crown == WatchPlacement::right}),
                IoStatus::ok);
      board.start_movements({{Wrist::lowered, 1},
                             {Wrist::still, 3},
                             {Wrist::raised, 0.8, 1, 3},  // the display is tilted by 51 degrees
                             {Wrist::still, 3},
                             {Wrist::lowered, 0.8},
                             {Wrist::still, 3}},
                            {arm, crown});
      session.run_for(4 * kSecond);
      gestures.reports.clear();
      session.run_for(5 * kSecond);
      EXPECT_EQ(states(), (States{2, 3, 5})) << "arm " << arm << ", crown " << crown;
    }
}

// The activity changes while the wrist is up, and the gyroscope is switched off. The raised wrist must not be reported
// again, because this would wake a host that has fallen asleep since.
TEST_F(Gestures, EndWhenARunnerHasStoppedToReadTheWatch) {
  EXPECT_EQ(
      send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1}),
      IoStatus::ok);
  board.start_movements({{Wrist::lowered, 1},
                         {Wrist::running, 12},
                         {Wrist::raised, 0.8},
                         {Wrist::still, 8},
                         {Wrist::lowered, 0.8},
                         {Wrist::still, 10}});
  session.run_for(13 * kSecond);
  gestures.reports.clear();
  session.run_for(12 * kSecond);
  EXPECT_EQ(states(), (States{2, 3, GestureReport::kGyroscopeOff, 5}));
}

TEST_F(Gestures, WakeASleepingHost) {
  EXPECT_EQ(
      send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1}),
      IoStatus::ok);
  driver.stop();
  session.run_for(6 * kSecond);
  driver.start();
  session.run_for(kSecond / 10);
  EXPECT_EQ(states(), (States{2, 3}));
  EXPECT_TRUE(gestures.reports.at(0).has_woken_host());
  EXPECT_EQ(last().host_is_awake, 0);
}

// Without the last report, the host would keep the display on.
TEST_F(Gestures, EndIsReportedOnceTheHostIsAwake) {
  EXPECT_EQ(
      send_command(GestureControlCommand{.control = GestureControlCommand::kAllowHostWake, .option = 1}),
      IoStatus::ok);
  for (const u8 reports_while_asleep : {0, 1}) {
    EXPECT_EQ(send_command(GestureControlCommand{.control = GestureControlCommand::kReportsWhileAsleep,
                                                 .option = reports_while_asleep}),
              IoStatus::ok);
    gestures.reports.clear();
    start_movements();
    driver.stop();
    session.run_for(10 * kSecond);
    driver.start();
    session.run_for(kSecond / 10);
    EXPECT_EQ(states(), (States{2, 3, 5}));
  }
}

TEST_F(Gestures, HostCanScheduleSimulatedGestures) {
  const u64 second = 1'000'000;
  EXPECT_EQ(send_command(ScheduleGestureStateCommand{.state = 5, .after = second}), IoStatus::ok);
  EXPECT_EQ(send_command(ScheduleGestureStateCommand{.state = 9, .after = second}), IoStatus::ok);
  session.run_for(kSecond * 3 / 2);
  EXPECT_EQ(states(), (States{5}));
  EXPECT_EQ(last().type, GestureReport::kScheduledStateType);
  session.run_for(kSecond);
  EXPECT_EQ(states(), (States{5, 9}));
}

TEST_F(Gestures, ServiceRefusesInvalidCommands) {
  const struct {
    const char* what;
    std::vector<u8> bytes;
  } cases[] = {
      {"nothing", {}}, {"too short", {5, 1, 0}}, {"of a kind without a meaning", std::vector<u8>(16, 2)}};
  for (const auto& [what, bytes] : cases)
    EXPECT_EQ(gestures.command(kGestureCommandCode, std::as_bytes(std::span(bytes))).status,
              IoStatus::unsupported)
        << what;
}
}  // namespace
