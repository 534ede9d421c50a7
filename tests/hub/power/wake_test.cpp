// needs: images/hubfw
// The wake detector, which notices that the watch is about to be used, and wakes the host.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"

namespace {
using soc::Wrist;

enum Property : u32 {
  kEnabled = 208,
  kRate = 209,
  kTriggerWake = 210,
  kLastSample = 215,
  kHistory = 220,
};

struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct WakeDetector : testing::Test {
  u64 count_samples() {
    const auto sample = detector.get(kLastSample).data;
    return Reader(std::span(sample).subspan(sizeof(u64))).read<u64>();
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& detector = machine.driver.service("bev-vadde");
};

TEST_F(WakeDetector, UsesTheAccelerometerAtTheRequestedRate) {
  EXPECT_EQ(detector.set(kEnabled, u32{2}), IoStatus::bad_argument);
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  for (const u32 rate : {100, 25}) {
    EXPECT_EQ(detector.set(kRate, rate), IoStatus::ok);
    session.run_for(100 * soc::kMillisecond);
    const u64 before = count_samples();
    session.run_for(2 * soc::kSecond);
    EXPECT_NEAR(static_cast<double>(count_samples() - before), 2 * rate, 3);
  }
  const auto history = detector.command(10, bytes_of(u32{kHistory}), 4096).data;
  ASSERT_EQ(history.size(), 3696u);
  const auto last = Reader(std::span(history).last(6)).read<std::array<s16, 3>>();
  EXPECT_NEAR(last[2], -4096, 20);

  EXPECT_EQ(detector.set(kEnabled, u32{0}), IoStatus::ok);
  const u64 before = count_samples();
  session.run_for(soc::kSecond);
  EXPECT_EQ(count_samples(), before);
  EXPECT_TRUE(detector.reports.empty()) << "nobody has moved";
}

TEST_F(WakeDetector, WakesTheHostWhenTheWearerReadsTheWatch) {
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  machine.board.start_movements(
      {{Wrist::forward, 1}, {Wrist::fidgeting, 3}, {Wrist::raised, 0.8}, {Wrist::still, 3.2}});
  session.run_for(4 * soc::kSecond);
  EXPECT_TRUE(detector.reports.empty()) << "the wearer was typing";
  session.run_for(4 * soc::kSecond);
  EXPECT_FALSE(detector.reports.empty());
}

// Nobody wears the watch at first, but it lies in the position in which a watch is read.
TEST_F(WakeDetector, TiltedWatchWakesTheHostOnlyAfterBeingRaised) {
  machine.board.start_movements({{Wrist::raised, 0.1},
                                 {Wrist::still, 5},
                                 {Wrist::lowered, 0.8},
                                 {Wrist::still, 1},
                                 {Wrist::raised, 0.8},
                                 {Wrist::fidgeting, 3}});
  session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  session.run_for(7 * soc::kSecond);
  EXPECT_TRUE(detector.reports.empty());
  session.run_for(3500 * soc::kMillisecond);
  EXPECT_FALSE(detector.reports.empty());
}

TEST_F(WakeDetector, WakesTheHostWhenTheRequestedTimerExpires) {
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(detector.set(kTriggerWake, u32{3}), IoStatus::ok);
  session.run_for(2900 * soc::kMillisecond);
  EXPECT_TRUE(detector.reports.empty());
  session.run_for(200 * soc::kMillisecond);
  ASSERT_EQ(detector.reports.size(), 1u);
  EXPECT_EQ(detector.reports[0].data, (host::HubMessageData{std::byte{1}, std::byte{1}}));
}

// The watch stays in the position in which it was read, for example because it lies on a table now. The host switches the
// detector off while it is awake.
TEST_F(WakeDetector, DoesNotWakeTheHostForALookBeforeItsStart) {
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::raised, 0.8}, {Wrist::still, 10}});
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  session.run_for(5 * soc::kSecond);
  EXPECT_FALSE(detector.reports.empty());
  EXPECT_EQ(detector.set(kEnabled, u32{0}), IoStatus::ok);
  detector.reports.clear();
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  session.run_for(soc::kSecond);
  EXPECT_TRUE(detector.reports.empty());
}

// The host suspends the accelerometer just when the wearer has raised the arm, and resumes it when the arm is down.
TEST_F(WakeDetector, DoesNotWakeTheHostForALookBeforeASuspension) {
  constexpr u32 kSuspended = 53;
  host::HubService& accelerometer = machine.driver.service("accel");
  machine.board.start_movements({{Wrist::lowered, 1},
                                 {Wrist::raised, 0.8},
                                 {Wrist::still, 3},
                                 {Wrist::lowered, 1},
                                 {Wrist::still, 10}});
  EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
  session.run_for(1'900 * soc::kMillisecond);
  EXPECT_EQ(accelerometer.set(kSuspended, u32{1}), IoStatus::ok);
  session.run_for(6 * soc::kSecond);
  EXPECT_EQ(accelerometer.set(kSuspended, u32{0}), IoStatus::ok);
  session.run_for(3 * soc::kSecond);
  EXPECT_TRUE(detector.reports.empty());
}

// Another service wakes the host as soon as the arm is raised. The arm then stays up, for example on a table.
TEST_F(WakeDetector, DoesNotWakeTheHostForARaiseBeforeAPause) {
  constexpr u32 kSuspended = 53;
  for (const bool suspends_accelerometer : {false, true}) {
    const auto pause = [&](bool on) {
      EXPECT_EQ(suspends_accelerometer ? machine.driver.service("accel").set(kSuspended, u32{on})
                                       : detector.set(kEnabled, u32{!on}),
                IoStatus::ok);
    };
    machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::raised, 0.8}, {Wrist::still, 10}});
    EXPECT_EQ(detector.set(kEnabled, u32{1}), IoStatus::ok);
    session.run_for(1'900 * soc::kMillisecond);
    pause(true);
    session.run_for(5 * soc::kSecond);
    detector.reports.clear();
    pause(false);
    session.run_for(3 * soc::kSecond);
    EXPECT_TRUE(detector.reports.empty()) << suspends_accelerometer;
  }
}
}  // namespace
