// needs: images/hubfw
// Data that is recorded around an impact, such as a car crash.
#include <gtest/gtest.h>

#include "host/hub/machine.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/impact/protocol.h"
#include "hub/sensors/kinds/pressure.h"
#include "hub/sensors/kinds/pressure_controller.h"

namespace {
using soc::kSecond;
using soc::Wrist;

TEST(Impact, IsReportedWithTheDataBeforeIt) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
    machine.session.run_for(soc::kMillisecond);
  };
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 100}});
  EXPECT_EQ(machine.driver.service("pressure").set(kPressureCompensation, PressureCompensation{}),
            IoStatus::ok);
  send_command(
      GyroBiasFit{});  // tells the hub the gyroscope's bias, without which the device's attitude is unknown
  send_command(ImpactCommand{.kind = ImpactCommand::kEnable});
  machine.session.run_for(4 * kSecond);
  send_command(ImpactCommand{.kind = ImpactCommand::kArm});
  const u64 impact = static_cast<u64>(machine.chip.now() / 1000);
  send_command(ImpactCommand::make(ImpactCommand::kSimulateImpact, u8{8}));
  machine.session.run_for(3 * kSecond);

  u32 counts[TesselRecord::kAxisRecord + 1]{};
  u64 first = impact;
  for (const TesselRecord& record : host::reports_of<TesselRecord>(motion)) {
    counts[record.stream] += record.count;
    if (record.stream != TesselRecord::kAcceleration) continue;
    TesselVectorSample entry;
    std::memcpy(&entry, record.data, sizeof entry);
    first = std::min(first, u64{entry.time});
  }
  EXPECT_EQ(counts[TesselRecord::kFastAcceleration], 2400u);
  EXPECT_EQ(counts[TesselRecord::kAcceleration], 300u);
  EXPECT_EQ(counts[TesselRecord::kDeviceMotion], 600u);
  EXPECT_EQ(counts[TesselRecord::kMagneticField], 300u);
  EXPECT_EQ(counts[TesselRecord::kPressure], 720u);
  EXPECT_NEAR(static_cast<double>(impact - first), 4e6, 1e5);
}

// The host simulates an impact (kSimulateImpact) right after it has enabled the detection, when the device's attitude
// is still unknown. The impact is reported as soon as the attitude is known.
TEST(Impact, CanBeSimulatedRightAfterEnablingTheDetection) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
    machine.session.run_for(soc::kMillisecond);
  };
  machine.board.start_movements({{Wrist::still, 100}});
  send_command(GyroBiasFit{});
  for (int start = 0; start < 2; ++start) {
    send_command(ImpactCommand{.kind = ImpactCommand::kReset});
    machine.session.run_for(kSecond);
    motion.reports.clear();
    send_command(ImpactCommand{.kind = ImpactCommand::kEnable});
    send_command(ImpactCommand::make(ImpactCommand::kSimulateImpact, u8{8}));
    machine.session.run_for(5 * kSecond);
    u32 triggers = 0;
    for (const TesselRecord& record : host::reports_of<TesselRecord>(motion))
      triggers += record.stream == TesselRecord::kTrigger;
    EXPECT_EQ(triggers, 1u) << "start " << start;
  }
}

// The host simulates impacts while the detection is off, or ends the detection before the impact is reported.
TEST(Impact, SimulationHasNoEffectOnTheNextDetection) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
    machine.session.run_for(soc::kMillisecond);
  };
  send_command(GyroBiasFit{});
  for (const ImpactCommand::Kind before : {ImpactCommand::kReset, ImpactCommand::kEnable}) {
    send_command(ImpactCommand{.kind = before});
    send_command(ImpactCommand::make(ImpactCommand::kSimulateImpact, u8{1}));
    if (before == ImpactCommand::kEnable) send_command(ImpactCommand{.kind = ImpactCommand::kReset});
    send_command(ImpactCommand{.kind = ImpactCommand::kEnable});
    machine.session.run_for(3 * kSecond);
    for (const TesselRecord& record : host::reports_of<TesselRecord>(motion))
      EXPECT_NE(record.stream, TesselRecord::kTrigger) << "command before the simulation: " << before;
    send_command(ImpactCommand{.kind = ImpactCommand::kReset});
    motion.reports.clear();
  }
}

TEST(Impact, IsRecordedCompletelyWhileTheHostSleeps) {
  constexpr double kBeforeFall = 5, kFall = 0.4;  // in seconds
  constexpr u8 kHardBlow = 2;
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  send_command(GyroBiasFit{});
  send_command(ImpactCommand{.kind = ImpactCommand::kEnable});
  send_command(ImpactCommand{.kind = ImpactCommand::kArm});
  const double impact = static_cast<double>(machine.chip.now()) / 1e9 + kBeforeFall + kFall;
  machine.board.start_movements(
      {{Wrist::lowered, 1}, {Wrist::walking, kBeforeFall - 1}, {Wrist::tumbling, 10}});
  machine.driver.stop();
  machine.session.run_for(8 * kSecond);
  machine.driver.start();
  machine.session.run_for(kSecond);
  std::vector<TesselTriggerResult> triggers;
  std::vector<u64> times;  // of the fast accelerometer's samples
  for (const TesselRecord& record : host::reports_of<TesselRecord>(motion)) {
    if (record.stream == TesselRecord::kTrigger)
      std::memcpy(&triggers.emplace_back(), record.data, sizeof triggers[0]);
    for (u32 i = 0; record.stream == TesselRecord::kFastAcceleration && i < record.count; ++i) {
      TesselVectorSample entry;
      std::memcpy(&entry, record.data + i * sizeof entry, sizeof entry);
      times.push_back(entry.time);
    }
  }
  ASSERT_EQ(triggers.size(), 1u);
  EXPECT_EQ(triggers[0].path, kHardBlow);
  EXPECT_NEAR(static_cast<double>(triggers[0].time) / 1e6 - impact, 0.6, 0.05);
  ASSERT_GT(times.size(), 1000u);
  EXPECT_EQ(times.back() - times.front(), (times.size() - 1) * 1250) << "no sample is missing";
}
}  // namespace
