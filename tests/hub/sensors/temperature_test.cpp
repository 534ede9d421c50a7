// needs: images/hubfw
// Temperatures of the package and of the radio.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/hub/system_controller.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
constexpr u32 kCalibration = 11;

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

TEST_F(Temperature, IsMeasuredByBothSensors) {
  machine.board.environment.package_temperature.temperature = -12.5;
  machine.board.environment.radio_temperature.temperature = 41;
  for (host::HubService* sensor : {&package, &radio})
    EXPECT_EQ(sensor->set(kReportInterval, u32{500'000}), IoStatus::ok);
  EXPECT_EQ(measure(package, 2), std::vector(4, -12.5));
  EXPECT_EQ(measure(radio, 1), std::vector(2, 41.0));
  EXPECT_EQ(package.set(kReportInterval, u32{0}), IoStatus::ok);
  EXPECT_EQ(measure(package, 2).size(), 0u);
}

TEST_F(Temperature, ShorterReportIntervalTakesEffectImmediately) {
  for (const u32 interval : {3'600'000'000u, 100'000u})
    EXPECT_EQ(package.set(kReportInterval, interval), IoStatus::ok);
  EXPECT_EQ(measure(package, 1).size(), 10u);
}

TEST_F(Temperature, IsNotReportedFasterThanMeasured) {
  EXPECT_EQ(package.set(kReportInterval, u32{1}), IoStatus::ok);
  const auto degrees = measure(package, 1);
  EXPECT_GT(degrees.size(), 40u);
  EXPECT_LT(degrees.size(), 64u);
}

TEST_F(Temperature, UsesTheFactoryCalibration) {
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

// At first the sensor does not answer. Later, another client reads the sensor's registers, which clears the flag for a
// new result: this measurement is lost, but the next ones arrive.
TEST_F(Temperature, IsMeasuredAgainAfterTheSensorDidNotAnswer) {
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

TEST_F(Temperature, IsMeasuredAfterTheSensorIgnoredTheStartCommand) {
  machine.board.environment.package_temperature.answers = false;
  EXPECT_NE(package.set(kReportInterval, u32{100'000}), IoStatus::ok);
  session.run_for(soc::kSecond);
  machine.board.environment.package_temperature.answers = true;
  session.run_for(2 * soc::kSecond);
  EXPECT_GE(measure(package, 1).size(), 10u);
}

// The sensor loses its power for a moment, at any point of a measurement.
TEST_F(Temperature, NeverHasAValueThatWasNotMeasured) {
  constexpr soc::Time kPeriod = 100 * soc::kMillisecond, kMaxTime = 2 * soc::kMillisecond;
  EXPECT_EQ(package.set(kReportInterval, u32{100'000}), IoStatus::ok);
  session.run_for(2 * kPeriod);
  for (soc::Time moment = 0; moment < kMaxTime; moment += 20 * soc::kMicrosecond) {
    package.reports.clear();
    ASSERT_TRUE(session.run_until([&] { return !package.reports.empty(); }, 5 * kPeriod));
    session.run_for(kPeriod - kMaxTime + moment);
    machine.board.environment.package_temperature.reset();
    for (const double degrees : measure(package, 0)) ASSERT_EQ(degrees, 25) << moment;
  }
}

// Temperatures are sent in batches, so that a sleeping host need not wake for each value.
struct TemperatureBatches : Temperature {
  enum Report : u8 { kAvailable = 1, kMode = 2, kEnabled = 3 };
  enum Source : u8 { kPackage = 0x32, kController = 0x34 };

  IoStatus set(Report report, u8 value) {
    constexpr u32 kSetReport = 7;
    return service.command(kSetReport, bytes_of(std::array<u8, 2>{report, value})).status;
  }
  HMX_temperature_batch batch(u32 number) {
    return Reader(service.reports.at(number).data).read<HMX_temperature_batch>();
  }

  host::HubService& service = machine.driver.service("temp-service");
};

TEST_F(TemperatureBatches, EndWithSixteenValuesOrOnRequest) {
  machine.board.environment.package_temperature.temperature = 31.5;
  EXPECT_EQ(set(kMode, 2), IoStatus::bad_argument);
  EXPECT_EQ(set(kMode, 1), IoStatus::ok);
  EXPECT_EQ(set(kEnabled, 1), IoStatus::ok);
  EXPECT_EQ(set(kMode, 0), IoStatus::bad_argument) << "not while it runs";
  session.run_for(20 * soc::kSecond + 10 * soc::kMillisecond);
  EXPECT_EQ(service.reports.size(), 1u);
  EXPECT_EQ(set(kEnabled, 0), IoStatus::ok);
  session.run_for(soc::kMillisecond);
  ASSERT_EQ(service.reports.size(), 2u);
  for (u16 number = 0; number < 2; ++number) {
    const auto [source, start, has_errors, sequence, is_fast, count, entries] = batch(number);
    EXPECT_EQ(source, kPackage);
    EXPECT_EQ(sequence, number);
    EXPECT_EQ(count, number ? 4 : 16);
    for (u32 i = 0; i < count; ++i) {
      EXPECT_EQ(from_q16(static_cast<s32>(entries[i].value)), 31.5);
      EXPECT_NEAR(entries[i].time, i * 24e6, 24'000);
    }
  }
}

TEST_F(TemperatureBatches, CanContainTemperaturesOfTheManagementController) {
  constexpr u32 kMeasures = 0x424D'5354, kValue = 0x4230'4150;
  host::SystemController& controller = machine.controller;
  controller.keys = {{kMeasures, {std::byte{0}}}, {kValue, host::HubMessageData(4, std::byte{0x12})}};
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  EXPECT_EQ(set(kMode, 1), IoStatus::ok);
  EXPECT_EQ(set(kEnabled, 4), IoStatus::ok);
  session.run_for(2'500 * soc::kMillisecond);
  EXPECT_EQ(controller.keys[kMeasures], host::HubMessageData{std::byte{1}});
  controller.keys.erase(kValue);
  session.run_for(soc::kSecond);
  EXPECT_EQ(set(kEnabled, 0), IoStatus::ok);
  session.run_for(soc::kMillisecond);
  ASSERT_EQ(service.reports.size(), 1u);
  const HMX_temperature_batch last = batch(0);
  EXPECT_EQ(last.source, kController);
  EXPECT_EQ(last.count, 3);
  EXPECT_EQ(last.entries[1].value, 0x1212'1212u);
  EXPECT_EQ(last.entries[2].value, 0u);
  EXPECT_EQ(last.has_errors, 1u);
  EXPECT_EQ(controller.keys[kMeasures], host::HubMessageData{std::byte{0}});
}

TEST_F(TemperatureBatches, ExcludeValuesReceivedAfterTheBatchEnded) {
  host::SystemController& controller = machine.controller;
  controller.delay = 100 * soc::kMillisecond;
  EXPECT_EQ(controller.connect(), IoStatus::ok);
  EXPECT_EQ(set(kMode, 1), IoStatus::ok);
  for (u32 number = 0; number < 2; ++number) {
    EXPECT_EQ(set(kEnabled, 4), IoStatus::ok);
    session.run_for(3'050 * soc::kMillisecond);
    EXPECT_EQ(set(kEnabled, 0), IoStatus::ok);
    session.run_for(soc::kSecond);
    ASSERT_EQ(service.reports.size(), number + 1);
    EXPECT_EQ(batch(number).count, 2);
  }
}

TEST(TemperatureStart, SkipsAMissingSensor) {
  host::HubMachine machine;
  machine.board.environment.radio_temperature.answers = false;
  machine.session.boot();
  EXPECT_TRUE(machine.driver.has_service("sip-temp"));
  EXPECT_FALSE(machine.driver.has_service("bcm-temp"));
}
}  // namespace
