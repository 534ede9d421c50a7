// needs: images/hubfw
// Reports of the device's attitude and heading.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/hub/motion_log.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/activity/commands.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/host_settings.h"
#include "hub/motion/core/service.h"
#include "hub/motion/gesture/protocol.h"
#include "hub/sensors/properties.h"

namespace {
using soc::kSecond;
using soc::WatchPlacement, soc::Wrist;

struct DeviceMotion : testing::Test {
  DeviceMotion() {
    machine.session.boot();
    machine.driver.start();
    const GyroBiasFit gyroscope_is_exact;
    EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(gyroscope_is_exact)).status,
              IoStatus::ok);
  }
  // Returns the angle between the true and the reported vertical, in degrees.
  double tilt_error(const QVRQuaternion& q, u64 time) const {
    const soc::Quaternion real = machine.board.wrist.pose(static_cast<double>(time) / 1e6).orientation;
    const soc::Vector up = rotate(soc::inverse(real), {0, 0, 1});
    const soc::Vector reported_up = rotate(soc::inverse({q.x, q.y, q.z, q.w}), {0, 0, 1});
    return std::asin(norm(up - reported_up) / 2) * 2 * 180 / std::numbers::pi;
  }

  // Returns the true heading of the display's upper edge, in degrees.
  double heading(u64 time, WatchPlacement::Side crown = WatchPlacement::right) const {
    const soc::Quaternion real = machine.board.wrist.pose(static_cast<double>(time) / 1e6).orientation;
    const soc::Vector edge = rotate(real, {0, crown == WatchPlacement::right ? 1.0 : -1.0, 0});
    return std::atan2(-edge.y, edge.x) * 180 / std::numbers::pi;
  }

  host::HubMachine machine;
};

TEST_F(DeviceMotion, IsReportedAtTheRequestedInterval) {
  auto& service = machine.driver.service("devmotion6");
  machine.board.start_movements({{Wrist::still, 2}, {Wrist::lowered, 1}, {Wrist::walking, 3}});
  EXPECT_EQ(service.set(kReportInterval, u32{20'000}), IoStatus::ok);
  machine.session.run_for(6 * kSecond);
  ASSERT_GT(service.reports.size(), 250u);
  const auto report = Reader(service.reports.back().data).read<DeviceMotionReport>();
  EXPECT_LT(tilt_error(report.attitude, service.reports.back().time), 2);
  EXPECT_EQ(service.set(kReportInterval, u32{0}), IoStatus::ok);
  machine.session.run_for(kSecond / 10);
  service.reports.clear();
  machine.session.run_for(kSecond);
  EXPECT_TRUE(service.reports.empty());
}

// While the device rests, gravity corrects the attitude a hundred times a second, but not with every sample of the
// gyroscope.
TEST_F(DeviceMotion, ReportsContainTheEventsSinceThePreviousReport) {
  for (const char* const name : {"devmotion", "devmotion6"}) {
    auto& service = machine.driver.service(name);
    EXPECT_EQ(service.set(kReportInterval, u32{15'000}), IoStatus::ok);
    machine.session.run_for(3 * kSecond);
    service.reports.clear();
    machine.session.run_for(kSecond);
    EXPECT_GT(service.reports.size(), 60u);
    const u32 flags_at = name == std::string_view("devmotion") ? 2 : 1;
    for (const auto& report : service.reports)
      ASSERT_TRUE(std::to_integer<u32>(report.data[flags_at]) & kCorrectedByGravity) << name;
  }
}

// The baseband also uses device motion, so there are older samples when the host requests its first report.
TEST_F(DeviceMotion, HostReceivesNoSamplesFromBeforeItsRequest) {
  constexpr BasebandSignalOverride kBasebandNeedsDeviceMotion{.is_on = 1, .value = 8};
  EXPECT_EQ(
      machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(kBasebandNeedsDeviceMotion)).status,
      IoStatus::ok);
  machine.session.run_for(kSecond);
  auto& service = machine.driver.service("devmotion6");
  const u64 request = machine.chip.now() / soc::kMicrosecond;
  EXPECT_EQ(service.set(kReportInterval, u32{5'000}), IoStatus::ok);
  machine.session.run_for(kSecond / 10);
  ASSERT_FALSE(service.reports.empty());
  EXPECT_GE(service.reports[0].time + kDefaultMaxLatency, request);
}

// The arm moves while the service is off, so the previous attitude is wrong when the service starts again.
TEST_F(DeviceMotion, FirstReadyReportAfterAPauseContainsTheNewAttitude) {
  auto& service = machine.driver.service("devmotion6");
  const auto report_of = [](const host::HubReport& received) {
    return Reader(received.data).read<DeviceMotionReport>();
  };
  machine.board.start_movements({{Wrist::still, 3.2}, {Wrist::lowered, 1}, {Wrist::still, 60}});
  for (int use = 0; use < 2; ++use) {
    service.reports.clear();
    EXPECT_EQ(service.set(kReportInterval, u32{5'000}), IoStatus::ok);
    machine.session.run_for(3 * kSecond);
    const auto ready = std::ranges::find_if(service.reports, [&](const host::HubReport& received) {
      return (report_of(received).flags[1] << 8 & kAttitudeReady) != 0;
    });
    ASSERT_NE(ready, service.reports.end()) << "use " << use;
    EXPECT_LT(tilt_error(report_of(*ready).attitude, ready->time), 3) << "use " << use;
    EXPECT_EQ(service.set(kReportInterval, u32{0}), IoStatus::ok);
    machine.session.run_for(2 * kSecond);
  }
}

// While other hardware disturbs the gyroscope, its bias is not measured. The last measured one must also reach clients
// that start during the disturbance.
TEST_F(DeviceMotion, IsReadyIfRequestedDuringADisturbanceOfTheGyroscope) {
  host::HubService& motion = machine.driver.service("qvra");
  auto& service = machine.driver.service("devmotion6");
  for (const bool is_disturbed : {false, true}) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(HoldGyroBias{.is_on = is_disturbed})).status,
              IoStatus::ok);
    EXPECT_EQ(service.set(kReportInterval, u32{20'000}), IoStatus::ok);
    machine.session.run_for(2 * kSecond);
    ASSERT_FALSE(service.reports.empty());
    const auto report = Reader(service.reports.back().data).read<DeviceMotionReport>();
    EXPECT_TRUE(report.flags[1] << 8 & kAttitudeReady) << "disturbed: " << is_disturbed;
    EXPECT_EQ(service.set(kReportInterval, u32{0}), IoStatus::ok);
    machine.session.run_for(kSecond);
  }
}

// The gyroscope is suspended both when the host requests the attitude and when the host ends this request. Each of
// these changes must take effect as soon as the gyroscope is available again.
TEST_F(DeviceMotion, RequestsDuringAGyroscopeSuspensionTakeEffectLater) {
  auto& service = machine.driver.service("devmotion6");
  auto& gyroscope = machine.driver.service("gyro");
  machine.board.start_movements({{Wrist::walking, 60}});
  machine.session.run_for(kSecond);
  for (const u32 interval : {20'000, 0}) {
    EXPECT_EQ(gyroscope.set(kSuspended, u32{1}), IoStatus::ok);
    EXPECT_EQ(gyroscope.set(kReportInterval, u32{10'000}), IoStatus::not_ready);
    EXPECT_EQ(service.set(kReportInterval, interval), IoStatus::ok);
    machine.session.run_for(kSecond);
    EXPECT_EQ(gyroscope.set(kSuspended, u32{0}), IoStatus::ok);
    machine.session.run_for(kSecond);
    service.reports.clear();
    machine.session.run_for(kSecond);
    EXPECT_NEAR(static_cast<double>(service.reports.size()), interval ? 50 : 0, 3);
  }
}

// The host requests the attitude permanently, but allows the gyroscope to be switched off at rest.
TEST_F(DeviceMotion, SwitchesTheGyroscopeOffAtRest) {
  constexpr u8 kSettings[] = {2, 1, 1, 0};
  host::HubService& motion = machine.driver.service("qvra");
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(Configuration{.log_level = 1})).status, IoStatus::ok);
  machine.board.start_movements({{Wrist::still, 5}, {Wrist::lowered, 1}, {Wrist::still, 5}});
  EXPECT_EQ(machine.driver.service("devmotion").command(kMotionCommandCode, bytes_of(kSettings)).status,
            IoStatus::ok);
  host::MotionLogReader reader(machine.session.image);
  const auto changes = [&](u32 seconds) {
    machine.session.run_for(seconds * kSecond);
    std::string found;
    for (const std::string& line : reader.read(std::exchange(motion.reports, {})))
      if (line.find("gyroController,gyroEnabled,") != std::string::npos) found += line.back();
    return found;
  };
  changes(2);  // the watch is put on
  EXPECT_EQ(changes(2), "");
  EXPECT_EQ(changes(4), "10");
  EXPECT_EQ(changes(2), "");
}

// After the last request, the attitude is kept for ten seconds, in case a client returns.
TEST_F(DeviceMotion, SensorsStopTenSecondsAfterTheLastRequest) {
  host::HubService& motion = machine.driver.service("qvra");
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(Configuration{.log_level = 1})).status, IoStatus::ok);
  host::MotionLogReader reader(machine.session.image);
  const auto modes_during = [&](u32 milliseconds) {
    machine.session.run_for(milliseconds * soc::kMillisecond);
    std::string found;
    for (const std::string& line : reader.read(std::exchange(motion.reports, {})))
      if (const auto at = line.find("gyroMode,"); at != std::string::npos) found += line.substr(at) + "\n";
    return found;
  };
  for (const u32 interval : {20'000, 0}) {
    EXPECT_EQ(machine.driver.service("devmotion").set(kReportInterval, interval), IoStatus::ok);
    modes_during(100);
  }
  EXPECT_EQ(modes_during(9'800), "");
  EXPECT_EQ(modes_during(200),
            "gyroMode,2->1,hasActiveMagnetometerClient,0\ngyroMode,1->0,hasActiveMagnetometerClient,0\n");
}

// The activities of young wearers are classified with an attitude that needs the gyroscope only while the device moves.
// When this attitude is calculated for the first time, the device is assumed to move for a second, so that the
// gyroscope runs.
TEST_F(DeviceMotion, GyroscopeStaysOffWhenAttitudeIsEnabledAgainWithoutMovement) {
  host::HubService& gyroscope = machine.driver.service("gyro");
  const auto request_attitude = [&](u8 is_on) {
    const EnableYouthFitnessMode command{.is_on = is_on};
    EXPECT_EQ(machine.driver.service("qvra").command(kMotionCommandCode, bytes_of(command)).status,
              IoStatus::ok);
  };
  machine.board.start_movements({{Wrist::still, 60}});
  machine.session.run_for(2 * kSecond);
  for (const auto& [start, lowest, highest] : {std::tuple("first", 900, 1200), {"second", 0, 100}}) {
    request_attitude(true);
    int duration = 0;  // how long the gyroscope runs, in milliseconds
    for (int i = 0; i < 200; ++i) {
      machine.session.run_for(10 * soc::kMillisecond);
      if (Reader(gyroscope.get(kReportInterval).data).read<u32>()) duration += 10;
    }
    EXPECT_GE(duration, lowest) << start;
    EXPECT_LE(duration, highest) << start;
    request_attitude(false);
    machine.session.run_for(kSecond);
  }
}

// The battery charger and the baseband can disturb the gyroscope. The host configures whether the firmware takes these
// disturbances into account. This must also work for a disturbance that has already begun.
TEST_F(DeviceMotion, NewSettingAppliesToOngoingGyroscopeDisturbances) {
  host::HubService& motion = machine.driver.service("qvra");
  const auto send_command = [&](const auto& command) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(command)).status, IoStatus::ok);
  };
  const auto received_samples = [&] {
    motion.reports.clear();
    machine.session.run_for(4 * kSecond);
    return host::reports_of<GyroBiasReport>(motion);
  };
  const auto set = [&](u32 key, u32 value) { EXPECT_EQ(motion.set(key, value), IoStatus::ok); };
  machine.board.start_movements({{Wrist::still, 60}});
  set(kChargerConnected, 1);
  set(kCharging, 2);
  EXPECT_EQ(motion.set(kBatteryChargePath, BatteryChargePath{.path = 1}), IoStatus::ok);
  set(kBasebandFirmwareLoading, 1);
  send_command(BatteryStatus{.is_charging = 1});
  send_command(RequestGyroBias{.is_on = 1});
  EXPECT_EQ(received_samples().back().coexistence, 0);
  send_command(Configuration{.gyroscope_checks_charger = 1});
  EXPECT_EQ(received_samples().back().coexistence, 1);
  send_command(Configuration{.gyroscope_checks_baseband_loading = 1});
  machine.session.run_for(kSecond);
  EXPECT_TRUE(received_samples().empty());
  set(kBasebandFirmwareLoading, 0);
  EXPECT_EQ(received_samples().back().coexistence, 0);
}

TEST_F(DeviceMotion, LogsOnlyRealChangesOfTheBasebandsFirmwareLoad) {
  host::HubService& motion = machine.driver.service("qvra");
  host::MotionLogReader reader(machine.session.image);
  const auto logged_changes = [&] {
    machine.session.run_for(100 * soc::kMillisecond);
    return std::ranges::count_if(reader.read(std::exchange(motion.reports, {})), [](const std::string& line) {
      return line.find("onBasebandFirmwareLoadStatus()") != std::string::npos;
    });
  };
  const Configuration checks_loading{.log_level = 1, .gyroscope_checks_baseband_loading = 1};
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(checks_loading)).status, IoStatus::ok);
  EXPECT_EQ(logged_changes(), 0);
  EXPECT_EQ(motion.set(kBasebandFirmwareLoading, u32{1}), IoStatus::ok);
  EXPECT_EQ(logged_changes(), 1);
}

// While the wearer rests, the gyroscope is switched on now and then to estimate its bias. While the motion log is
// enabled, the host gets a report each second that says whether such an estimation has ended in that second.
TEST_F(DeviceMotion, MotionLogOmitsBiasEstimationsThatEndedBeforeLogging) {
  host::HubService& motion = machine.driver.service("qvra");
  const auto events = [&](const Configuration& configuration, u32 seconds) {
    motion.reports.clear();
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(configuration)).status, IoStatus::ok);
    machine.session.run_for(seconds * kSecond);
    u32 count = 0;
    for (const auto& report : host::reports_of<GyroEstimationReport>(motion)) count += report.has_stopped;
    return count;
  };
  machine.board.start_movements({{Wrist::still, 120}});
  EXPECT_EQ(events({.log_level = 1, .proactive_estimation_pause = 20}, 45), 1u);
  EXPECT_EQ(events({.proactive_estimation_pause = 20}, 30), 0u);
  EXPECT_EQ(events({.log_level = 1}, 3), 0u);
}

// While the motion log is enabled, the host gets a report about the gyroscope each second. An invalid configuration
// must neither start nor stop these reports.
TEST_F(DeviceMotion, InvalidConfigurationDoesNotToggleTheMotionLog) {
  host::HubService& motion = machine.driver.service("qvra");
  const auto reports_after = [&](const Configuration& configuration) {
    EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(configuration)).status, IoStatus::ok);
    motion.reports.clear();
    machine.session.run_for(9 * kSecond / 4);  // ends between two reports
    return host::reports_of<GyroEstimationReport>(motion).size();
  };
  EXPECT_EQ(reports_after({.threshold = 1, .log_level = 1}), 0u);
  EXPECT_EQ(reports_after({.log_level = 1}), 2u);
  EXPECT_EQ(reports_after({.threshold = 1}), 2u);
}

// The host may enable the motion log when the gyroscope has already stopped. The reports then contain the last interval
// between the gyroscope's samples.
TEST_F(DeviceMotion, LogContainsTheLastSampleIntervalOfAStoppedGyroscope) {
  host::HubService& motion = machine.driver.service("qvra");
  host::HubService& attitude = machine.driver.service("devmotion6");
  for (const u32 interval : {20'000, 0}) {
    EXPECT_EQ(attitude.set(kReportInterval, interval), IoStatus::ok);
    machine.session.run_for(kSecond);
  }
  EXPECT_EQ(motion.command(kMotionCommandCode, bytes_of(Configuration{.log_level = 1})).status, IoStatus::ok);
  machine.session.run_for(3 * kSecond / 2);
  const auto reports = host::reports_of<GyroEstimationReport>(motion);
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_NE(reports[0].interval, 0);
}

// A process of the host reads the newest record from memory that it shares with the hub.
TEST_F(DeviceMotion, IsAvailableInSharedMemory) {
  constexpr u32 kOpenClient = 25, kCloseClient = 26;
  constexpr u64 kProcess = 7;
  const host::Buffer memory = machine.session.memory.allocate(4096);
  struct [[gnu::packed]] {
    u64 id = kProcess;
    u32 transport = 0;
    u64 address;
    u32 memory_size = 4096, max_record_size = sizeof(HeadingReport);
  } const request{.address = memory.address};
  auto& service = machine.driver.service("devmotion");
  struct [[gnu::packed]] Record {
    u64 time;
    u32 size;
    HeadingReport report;
  };
  // The memory has two halves with a record each.
  const auto newest_record = [&] {
    const auto first = Reader(memory.bytes.subspan(64)).read<Record>(),
               second = Reader(memory.bytes.subspan(192)).read<Record>();
    return first.time > second.time ? first : second;
  };
  const auto newest = [&] { return newest_record().time; };
  machine.board.start_movements({{Wrist::still, 10}});
  EXPECT_EQ(service.command(kOpenClient, bytes_of(request)).status, IoStatus::ok);
  machine.session.run_for(3 * kSecond);
  const u64 time = newest();
  EXPECT_NEAR(static_cast<double>(time), static_cast<double>(machine.chip.now()) / 1000, 2e4);
  EXPECT_TRUE(service.reports.empty());

  // Gravity corrects the attitude before every second record. This must not depend on the host's reports.
  EXPECT_EQ(service.set(kReportInterval, u32{500'000}), IoStatus::ok);
  u32 corrected = 0;
  for (int i = 0; i < 40; ++i) {
    machine.session.run_for(5 * soc::kMillisecond);
    corrected += (newest_record().report.flags & kCorrectedByGravity) != 0;
  }
  EXPECT_NEAR(corrected, 20, 5);
  EXPECT_EQ(service.command(kCloseClient, bytes_of(kProcess)).status, IoStatus::ok);
  const u64 last = newest();
  machine.session.run_for(kSecond);
  EXPECT_EQ(newest(), last);
}

// First the compass has to be turned in many directions for its calibration.
TEST_F(DeviceMotion, PointsNorthOnceTheCompassIsCalibrated) {
  auto& service = machine.driver.service("devmotion");
  std::vector<Wrist::MovementPhase> phases;
  for (int i = 0; i < 8; ++i)
    phases.insert(phases.end(),
                  {{Wrist::still, 0.5}, {Wrist::lowered, 1}, {Wrist::walking, 2}, {Wrist::raised, 1}});
  machine.board.start_movements(phases);
  machine.board.environment.compass.disturbance = {120, -50, 0};
  EXPECT_EQ(service.set(kReportInterval, u32{20'000}), IoStatus::ok);
  machine.session.run_for(40 * kSecond);
  ASSERT_FALSE(service.reports.empty());
  const auto report = Reader(service.reports.back().data).read<HeadingReport>();
  EXPECT_NEAR(std::remainder(report.heading - heading(service.reports.back().time), 360), 0, 10);
  EXPECT_NEAR(std::hypot(report.device_field.x, report.device_field.y, report.device_field.z), 130, 3);
  EXPECT_EQ(report.flags & (kAttitudeReady | kHasHeading | kHasCalibration),
            kAttitudeReady | kHasHeading | kHasCalibration);

  machine.board.environment.compass.disturbance = {420, 50, 0};  // a magnet comes near
  machine.session.run_for(2 * kSecond);
  const auto beside_magnet = Reader(service.reports.back().data).read<HeadingReport>();
  EXPECT_NEAR(std::remainder(beside_magnet.heading - heading(service.reports.back().time), 360), 0, 10);
  machine.board.environment.compass.disturbance = {120, -50, 0};

  // The calibration is less accurate in directions in which the compass has not been turned.
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      EXPECT_EQ(service.set(kReportInterval, u32{0}), IoStatus::ok);
      machine.board.start_movements({{Wrist::raised, 1}, {Wrist::still, 10}}, {arm, crown});
      const WristOrientation worn{.wrist = arm == WatchPlacement::right,
                                  .crown = crown == WatchPlacement::right};
      EXPECT_EQ(machine.driver.service("gesture").command(kGestureCommandCode, bytes_of(worn)).status,
                IoStatus::ok);
      machine.session.run_for(kSecond);
      EXPECT_EQ(service.set(kReportInterval, u32{20'000}), IoStatus::ok);
      machine.session.run_for(3 * kSecond);
      const auto& last = service.reports.back();
      const float reported = Reader(last.data).read<HeadingReport>().heading;
      EXPECT_NEAR(std::remainder(reported - heading(last.time, crown), 360), 0, 45)
          << "arm " << arm << ", crown " << crown;
    }
}
}  // namespace
