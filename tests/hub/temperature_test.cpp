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

// A host that sleeps need not wake for each of them.
TEST_F(Temperature, ArrivesInBatches) {
  enum Report : u8 { kAvailable = 1, kMode = 2, kEnabled = 3 };
  constexpr u32 kGetReport = 6, kSetReport = 7;
  constexpr u8 kPackage = 0x32;
  host::HubService& batches = machine.driver.service("temp-service");
  const auto set = [&](u8 report, u8 value) {
    return batches.command(kSetReport, bytes_of(std::array{report, value})).status;
  };
  const auto available = batches.command(kGetReport, bytes_of(u8{kAvailable})).data;
  ASSERT_EQ(available.size(), 2u);
  EXPECT_EQ(available[1] & std::byte{3}, std::byte{3});
  machine.board.environment.package_temperature.temperature = 31.5;
  EXPECT_EQ(set(kMode, 2), IoStatus::bad_argument);
  EXPECT_EQ(set(kMode, 1), IoStatus::ok);
  EXPECT_EQ(set(kEnabled, 1), IoStatus::ok);
  EXPECT_EQ(set(kMode, 0), IoStatus::bad_argument) << "not while it runs";
  session.run_for(20 * soc::kSecond + 10 * soc::kMillisecond);
  EXPECT_EQ(batches.reports.size(), 1u);
  EXPECT_EQ(set(kEnabled, 0), IoStatus::ok);
  session.run_for(soc::kMillisecond);
  ASSERT_EQ(batches.reports.size(), 2u);
  for (u16 number = 0; number < 2; ++number) {
    const auto batch = Reader(batches.reports[number].data).read<HMX_temperature_batch>();
    EXPECT_EQ(batch.source, kPackage);
    EXPECT_EQ(batch.number, number);
    EXPECT_EQ(batch.count, number ? 4 : 16);
    for (u32 i = 0; i < batch.count; ++i) {
      const auto entry = batch.entries[i];
      EXPECT_EQ(from_q16(static_cast<s32>(entry.value)), 31.5);
      EXPECT_NEAR(entry.time, i * 24e6, 24'000);
    }
  }
}

TEST(TemperatureStart, LeavesOutAChipThatIsNotThere) {
  host::HubMachine machine;
  machine.board.environment.radio_temperature.answers = false;
  machine.session.boot();
  EXPECT_TRUE(machine.driver.has("sip-temp"));
  EXPECT_FALSE(machine.driver.has("bcm-temp"));
}
}  // namespace
