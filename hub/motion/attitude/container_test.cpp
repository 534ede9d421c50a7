#include "hub/motion/attitude/container.h"

#include <gtest/gtest.h>

#include "common/reader.h"
#include "hub/motion/attitude/native/simulated_device.h"

namespace {
struct ContainerTest : testing::Test, DeviceMotionClient {
  ContainerTest() {
    inputs.start();
    inputs.setGyroInterval(SimulatedWatchMotion::kSampleInterval);
    container.client = this;
    turned.set_movements({{soc::Wrist::still, 100}});
    container.activate();
  }
  void publishReport(std::span<const std::byte> report, u64) override {
    reports.emplace_back(report.begin(), report.end());
  }

  void simulate(double seconds) {
    turned.simulate(seconds, [this](const SimulatedWatchMotion::Sample& sample) {
      container.onGyro(sample.rate + shake, sample.time);
      inputs.onGyro(sample.rate + shake, sample.time);
      container.report(sample.time);
      if (!sample.is_slow) return;
      inputs.onAccel(sample.acceleration, sample.time);
      container.onAccel({sample.acceleration, sample.time}, false);
    });
  }
  template <typename Report>
  Report last() const {
    return Reader(reports.back()).read<Report>();
  }

  HeadingInputs inputs;
  QVRHMXDMContainer container{inputs};
  SimulatedWatchMotion turned{inputs};
  Vector3 shake;
  std::vector<std::vector<std::byte>> reports;
};

TEST_F(ContainerTest, SendsNoHeadingReportBeforeTheCompassMeasures) {
  simulate(1);
  EXPECT_TRUE(reports.empty());
  inputs.magRing.push({50, 0, 0});
  simulate(0.1);
  ASSERT_EQ(reports.size(), 20u);
  const auto report = last<HeadingReport>();
  EXPECT_EQ(report.kind, 2);
  EXPECT_TRUE(report.flags & kAttitudeReady);
  EXPECT_EQ(report.field, (Vector3{50, 0, 0}));
  EXPECT_EQ(report.device_field, Vector3()) << "the compass is not calibrated yet";
  EXPECT_NEAR(report.attitude.w, 1, 0.001);
}

TEST_F(ContainerTest, FlagsTheCalibrationThatTheReportNames) {
  inputs.magRing.push({50, 0, 0});
  const auto expect = [&](u8 source) {
    simulate(0.1);
    const auto report = last<HeadingReport>();
    EXPECT_EQ(report.calibration_source, source);
    EXPECT_EQ((report.flags & kHasCalibration) != 0, source != kUncalibrated);
  };
  expect(kUncalibrated);
  const CompassCalibration calibration{.source = kTurnedAboutOneAxis};
  container.onCompassCalibration(calibration);
  inputs.magCalibration = calibration;
  expect(kTurnedAboutOneAxis);
  container.activate();  // a new client has arrived
  expect(kTurnedAboutOneAxis);
}

TEST_F(ContainerTest, SendsShorterReportsWithoutAHeading) {
  container.has_heading = false;
  simulate(1);
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(reports.back().size(), sizeof(DeviceMotionReport));
  EXPECT_EQ(last<DeviceMotionReport>().flags[0] & kFastRotation, 0);
  shake = {30, 0, 0};
  simulate(0.005);
  EXPECT_TRUE(last<DeviceMotionReport>().flags[0] & kFastRotation);
  shake = {};
  simulate(0.005);
  EXPECT_FALSE(last<DeviceMotionReport>().flags[0] & kFastRotation);  // each fast rotation is reported once
}
}  // namespace
