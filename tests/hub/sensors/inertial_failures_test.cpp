// needs: images/hubfw
// Inertial sensors that are missing, damaged or fail: the failure must be visible, and everything else must keep
// working.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/text.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
using Chip = soc::HubBoardOptions::InertialSensor;

constexpr u32 kPart2OfCheckText = kFirstComponentCheckText + 2;

struct InertialFailures : testing::Test {
  explicit InertialFailures(Chip chip = Chip::bmi284) : machine("hubfw", {}, {.inertial = chip}) {}

  void expect_that_others_measure() {
    auto& barometer = machine.driver.service("pressure");
    EXPECT_EQ(barometer.set(kReportInterval, u32{100'000}), IoStatus::ok);
    barometer.reports.clear();
    session.run_for(soc::kSecond);
    EXPECT_GT(barometer.reports.size(), 5u);
  }

  host::HubMachine machine;
  host::Session& session = machine.session;
  host::HubDriver& driver = machine.driver;
};

struct SilentInertialSensor : InertialFailures, testing::WithParamInterface<Chip> {
  SilentInertialSensor() : InertialFailures(GetParam()) {}
};
TEST_P(SilentInertialSensor, SamplesContinueWhenTheSensorAnswersAgain) {
  session.boot();
  auto& accelerometer = driver.service("accel");
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
  for (const u64 duration : {30, 100, 2'000}) {
    session.run_for(soc::kSecond);
    machine.board.imu->answers = false;
    session.run_for(duration * soc::kMillisecond);
    machine.board.imu->answers = true;
    session.run_for(3 * soc::kSecond);
    EXPECT_GT(accelerometer.reports.size(), 100u);
    for (const host::HubReport& report : std::exchange(accelerometer.reports, {}))
      EXPECT_LT(Reader(report.data).read<HMX_motion_sample>().z, -(1 << 15)) << "nobody was weightless";
    session.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(std::exchange(accelerometer.reports, {}).size()), 100, 10) << duration;
  }
}
INSTANTIATE_TEST_SUITE_P(Chips, SilentInertialSensor,
                         testing::Values(Chip::bmi284, Chip::bmi284tc, Chip::bmi262));

struct WithoutInertialChip : InertialFailures {
  WithoutInertialChip() : InertialFailures(Chip::none) {}
};
TEST_F(WithoutInertialChip, TheOtherServicesStart) {
  session.boot();
  for (const char* const chip : {"BMI262", "BMI284TC", "BMI284"})
    EXPECT_TRUE(session.syslog.has_line(std::string(chip) + "::probe -- Probe error=e00002c0")) << chip;
  EXPECT_FALSE(driver.has_service("accel"));
  EXPECT_FALSE(driver.has_service("gyro"));
  expect_that_others_measure();
}

TEST_F(InertialFailures, ASensorWithDamagedFactoryDataIsNotUsed) {
  machine.board.bmi284.trim[30] ^= 1;
  session.boot();
  EXPECT_TRUE(session.syslog.has_line("BMI284::crc -> error"));
  if (driver.has_service("accel")) {
    EXPECT_EQ(driver.service("accel").set(kReportInterval, u32{10'000}), IoStatus::no_device);
  }
  expect_that_others_measure();
}

TEST_F(InertialFailures, ASensorFailureIsRecordedInItsDiagnosticText) {
  session.boot();
  auto& accelerometer = driver.service("accel");
  EXPECT_EQ(accelerometer.set(kReportInterval, u32{10'000}), IoStatus::ok);
  session.run_for(soc::kSecond);
  EXPECT_FALSE(accelerometer.reports.empty());
  EXPECT_NE(host::text_of(accelerometer.get(kPart2OfCheckText).data).find("lockup: ts=0 "),
            std::string::npos);

  machine.board.imu->answers = false;
  machine.board.imu->data_ready = {};
  session.run_for(soc::kSecond);
  accelerometer.reports.clear();
  ignore(accelerometer.set(kReportInterval, u32{20'000}));
  const std::string check = host::text_of(accelerometer.get(kPart2OfCheckText).data);
  EXPECT_EQ(check.find("lockup: ts=0 "), std::string::npos) << check;
  EXPECT_TRUE(accelerometer.reports.empty());
  expect_that_others_measure();
}
}  // namespace
