// needs: images/hubfw
// Reports of the wearer's activity and steps.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/hub/motion_log.h"
#include "host/hub/motion_reports.h"
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/commands.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"

namespace {
using soc::kSecond;
using soc::Wrist;

struct Activity : testing::Test, host::HubMachine {
  Activity() : HubMachine("hubfw") {
    session.boot();
    driver.start();
    EXPECT_EQ(send_command(Configuration{.activity_reports = 1, .step_reports = 1}), IoStatus::ok);
  }

  IoStatus send_command(const auto& command) {
    return motion().command(kMotionCommandCode, bytes_of(command)).status;
  }
  host::HubService& motion() { return driver.service("qvra"); }
  template <typename Report>
  Report last(u8 code) {
    Report found{};
    for (const auto& report : motion().reports)
      if (std::to_integer<u8>(report.data.at(0)) == code) found = Reader(report.data).read<Report>();
    return found;
  }
};

TEST_F(Activity, IsReportedWithItsSteps) {
  board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 30}, {Wrist::still, 10}});
  session.run_for(30 * kSecond);
  EXPECT_EQ(last<ActivityReport>(3).activity, kWalking);
  session.run_for(9 * kSecond);
  EXPECT_NEAR(last<StepReport>(4).steps, board.wrist.step_count(100), 3);
}

// The light sensor refuses some settings that the motion service makes for other sensors. The motion service must not
// send it such a setting, which would cause an error in the motion log.
TEST_F(Activity, ReportsIncludeTheAmbientLightOnRequest) {
  constexpr u32 kCalibration = 11;
  soc::Ct836& light = board.environment.light;
  light.lux = 400;
  EXPECT_EQ(driver.service("als").set(kCalibration, light.calibration()), IoStatus::ok);
  EXPECT_EQ(send_command(Configuration{.activity_reports = 1, .log_level = 1}), IoStatus::ok);
  EXPECT_EQ(send_command(KeepLightSensorOn{.is_on = 1}), IoStatus::ok);
  session.run_for(10 * kSecond);
  EXPECT_NEAR(last<ActivityReport>(3).light, 400, 5);
  for (const std::string& line : host::MotionLogReader(session.image).read(motion().reports))
    EXPECT_FALSE(line.starts_with("HMX_service_set_property")) << line;
}

// The host simulates activities to test its own software. Each change is reported together with diagnostic data.
TEST_F(Activity, CanBeSimulatedByTheHost) {
  EXPECT_EQ(send_command(Configuration{.activity_reports = 1, .log_level = 2}), IoStatus::ok);
  session.run_for(4 * kSecond);
  motion().reports.clear();
  EXPECT_EQ(send_command(SimulateMotionState{.is_on = 1, .activity = kRunning}), IoStatus::ok);
  session.run_for(kSecond / 2);
  const auto activities = host::reports_of<ActivityReport>(motion());
  ASSERT_FALSE(activities.empty());
  EXPECT_EQ(activities.back().activity, kRunning);
  EXPECT_EQ(activities.back().mounted_valid, 2);
  EXPECT_EQ(host::reports_of<ActivityDiagnostics>(motion()).size(), activities.size());
}
}  // namespace
