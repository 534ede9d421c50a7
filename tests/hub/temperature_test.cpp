// needs: images/hubfw
// What the host hears of the temperature of the package and of the radio.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
constexpr u32 kReportInterval = 0, kCalibration = 11;

struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct Temperature : testing::Test {
  std::vector<double> measure(host::HubService& sensor, u32 seconds) {
    sensor.reports.clear();
    session.run_for(seconds * soc::kSecond + 10 * soc::kMillisecond);
    std::vector<double> degrees;
    for (const host::HubReport& report : sensor.reports)
      degrees.push_back(from_q16(Reader(report.data).read<HMX_temperature_sample>().temperature));
    return degrees;
  }

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& package = machine.driver.service("sip-temp");
  host::HubService& radio = machine.driver.service("bcm-temp");
};

TEST_F(Temperature, ArrivesInDegreesFromEachChip) {
  machine.board.environment.package_temperature.temperature = -12.5;
  machine.board.environment.radio_temperature.temperature = 41;
  for (host::HubService* sensor : {&package, &radio})
    EXPECT_EQ(sensor->set(kReportInterval, u32{500'000}), IoStatus::ok);
  EXPECT_EQ(measure(package, 2), std::vector(4, -12.5));
  EXPECT_EQ(measure(radio, 1), std::vector(2, 41.0));
  EXPECT_EQ(package.set(kReportInterval, u32{0}), IoStatus::ok);
  EXPECT_EQ(measure(package, 2).size(), 0u);
}

TEST_F(Temperature, IsCorrectedByWhatTheFactoryFound) {
  struct Record {
    u32 version;
    s16 offset, unused;
  };
  EXPECT_EQ(package.set(kCalibration, Record{2, 64, 0}), IoStatus::bad_argument);
  EXPECT_TRUE(session.syslog.has_line("Selq key has incompatible size and/or version"));
  EXPECT_EQ(package.set(kCalibration, Record{1, 128, 0}), IoStatus::ok);
  EXPECT_EQ(package.set(kReportInterval, u32{1'000'000}), IoStatus::ok);
  EXPECT_EQ(measure(package, 1), std::vector(1, 24.0));
}

// Nor does it matter if somebody else takes what was measured.
TEST_F(Temperature, GoesOnAfterItsChipWasSilent) {
  constexpr SensorRegisters kResult{0, 2};
  EXPECT_EQ(package.set(kReportInterval, u32{100'000}), IoStatus::ok);
  machine.board.environment.package_temperature.answers = false;
  EXPECT_EQ(measure(package, 1).size(), 0u);
  machine.board.environment.package_temperature.answers = true;
  session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(measure(package, 1), std::vector(10, 25.0));
  session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(package.command(kReadRegisters, bytes_of(kResult)).status, IoStatus::ok);
  EXPECT_EQ(measure(package, 1).size(), 9u);
}

TEST(TemperatureStart, LeavesOutAChipThatIsNotThere) {
  host::HubMachine machine;
  machine.board.environment.radio_temperature.answers = false;
  machine.session.boot();
  EXPECT_TRUE(machine.driver.has("sip-temp"));
  EXPECT_FALSE(machine.driver.has("bcm-temp"));
}
}  // namespace
