// needs: images/hubfw
// How often the core wakes while its host sleeps. This has the largest effect on the watch's battery life.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/reader.h"
#include "host/hub/sensing_coprocessor.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/impact/protocol.h"
#include "hub/sensors/properties.h"

namespace {
using soc::Wrist;

struct CoreWakeups : testing::Test {
  CoreWakeups() { machine.session.boot(); }

  double wakeups_a_second() {
    constexpr u32 kSeconds = 10;
    machine.driver.stop();
    machine.session.run_for(15 * soc::kSecond);  // until the algorithms have recognized the activity
    const u32 before = naps();
    machine.session.run_for(kSeconds * soc::kSecond);
    const u32 after = naps();
    machine.driver.start();
    machine.session.run_for(100 * soc::kMillisecond);
    return static_cast<double>(after - before) / kSeconds;
  }
  u32 naps() const {
    const host::Buffer counter = machine.session.variable("_ksq_wait_entries", sizeof(u32));
    return Reader(counter.bytes).read<u32>();
  }
  void send_command(const auto& command) {
    EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(command)).status,
              IoStatus::ok);
  }

  host::HubMachine machine;
};

TEST_F(CoreWakeups, AreRareWhileTheWearerRests) {
  machine.board.start_movements({{Wrist::still, 100}});
  EXPECT_LE(wakeups_a_second(), 15);

  // Property of the pressure sensor: corrects the pressure for the acceleration.
  constexpr u32 kPressureCompensation = 211;
  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, std::array<u32, 7>{0, 65'536'000}),
            IoStatus::ok);
  EXPECT_LE(wakeups_a_second(), 15);
}

TEST_F(CoreWakeups, AreRareWhileTheWearerWalks) {
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 100}});
  EXPECT_LE(wakeups_a_second(), 30);
}

// A sleeping host gets no reports about the device's motion, although it has requested them.
TEST_F(CoreWakeups, AreRareWhileASleepingHostHasRequestedDeviceMotion) {
  machine.board.start_movements({{Wrist::still, 200}});
  for (const char* const name : {"devmotion6", "devmotion"}) {
    SCOPED_TRACE(name);
    auto& motion = machine.driver.service(name);
    EXPECT_EQ(motion.set(kReportInterval, u32{10'000}), IoStatus::ok);
    EXPECT_LE(wakeups_a_second(), 30);
    motion.reports.clear();
    machine.session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(motion.reports.size()), 100, 5) << "the host is awake again";
    EXPECT_EQ(motion.set(kReportInterval, u32{0}), IoStatus::ok);
  }
}

// After the host has ended its request, device motion is still calculated for ten seconds, so that it is available at
// once if the host requests it again.
TEST_F(CoreWakeups, AreRareAfterTheHostHasUsedDeviceMotion) {
  constexpr u32 kSeconds = 4;
  machine.driver.start();
  machine.board.start_movements({{Wrist::still, 100}});
  for (const u32 interval : {10'000, 0}) {
    EXPECT_EQ(machine.driver.service("devmotion").set(kReportInterval, interval), IoStatus::ok);
    machine.session.run_for(soc::kSecond);
  }
  const u32 before = naps();
  machine.session.run_for(kSeconds * soc::kSecond);
  EXPECT_LE(naps() - before, 30 * kSeconds);
}

// The detection of impacts can be on during a whole ride, and the baseband can request device motion for a long time.
TEST_F(CoreWakeups, AreRareWhileImpactsAreDetected) {
  machine.board.start_movements({{Wrist::still, 100}});
  send_command(GyroBiasFit{});
  send_command(ImpactCommand{.kind = ImpactCommand::kEnable});
  EXPECT_LE(wakeups_a_second(), 60);
  send_command(ImpactCommand{.kind = ImpactCommand::kReset});
  send_command(BasebandSignalOverride{.is_on = 1, .value = 8});  // like a request of the baseband
  EXPECT_LE(wakeups_a_second(), 60);
}

// Some wearers leave the fall detection on all day. It needs the gyroscope while they move.
TEST_F(CoreWakeups, AreRareWhileFallsAreDetectedDuringAWalk) {
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 100}});
  send_command(GyroBiasFit{});
  send_command(Configuration{.fall_statistics = 3, .detects_falls = 1});
  EXPECT_LE(wakeups_a_second(), 30);
}

// While the sensing coprocessor measures the heart rate, it receives 100 samples of the accelerometer a second. It
// accepts that they arrive in groups of four.
TEST_F(CoreWakeups, AreRarerThanTheSamplesForTheSensingCoprocessor) {
  constexpr u32 kInterval = 10'000, kAcceptedLatency = 40'000;  // in microseconds
  host::SensingCoprocessor sensing(machine);
  sensing.start();
  EXPECT_EQ(sensing.motion.set(kReportInterval, kInterval), IoStatus::ok);
  EXPECT_EQ(sensing.motion.set(kLatency, kAcceptedLatency), IoStatus::ok);
  u64 samples = 0, longest_delay = 0;
  sensing.motion.on_report = [&](const host::HubReport& report) {
    ++samples;
    longest_delay = std::max(longest_delay, machine.chip.now() / soc::kMicrosecond - report.time);
  };
  machine.board.start_movements({{Wrist::still, 100}});
  EXPECT_LE(wakeups_a_second(), 35);
  EXPECT_NEAR(static_cast<double>(samples), 2500, 20);
  EXPECT_LE(longest_delay, 2 * kAcceptedLatency);

  EXPECT_EQ(sensing.motion.set(kLatency, kInterval), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  longest_delay = 0;
  machine.session.run_for(soc::kSecond);
  EXPECT_LE(longest_delay, kInterval);
}
}  // namespace
