// needs: images/hubfw
// While a sensor measures, the host may read its registers. A read of the FIFO can remove a part of a sample.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
using Inertial = soc::HubBoardOptions::InertialSensor;

struct Sensor {
  const char *name, *chip;
  soc::HubBoardOptions board;
  u16 fifo;  // address of the FIFO's register
  double (*value)(const host::HubReport& report);
};

double z(const host::HubReport& report) { return from_q16(Reader(report.data).read<HMX_motion_sample>().z); }
double pressure(const host::HubReport& report) {
  return from_q16(static_cast<s32>(Reader(report.data).read<HMX_pressure_sample>().pressure));
}

const Sensor kSensors[] = {
    {"accel", "bmi284", {.inertial = Inertial::bmi284}, 0x5A, z},
    {"accel", "bmi284tc", {.inertial = Inertial::bmi284tc}, 0x1C6, z},
    {"accel", "bmi262", {.inertial = Inertial::bmi262}, 0x2D, z},
    {"compass", "hscdtd602a", {}, 0x27, z},
    {"pressure", "bap482", {}, 0x29, pressure},
};

struct SensorWithFifo : testing::TestWithParam<Sensor> {};
TEST_P(SensorWithFifo, MeasuresCorrectlyAfterTheHostHasReadItsRegisters) {
  const Sensor& sensor = GetParam();
  host::HubMachine machine("hubfw", {}, sensor.board);
  machine.session.boot();
  host::HubService& service = machine.driver.service(sensor.name);
  EXPECT_EQ(service.set(kReportInterval, u32{20'000}), IoStatus::ok);
  EXPECT_EQ(service.set(kLatency, u32{200'000}), IoStatus::ok);
  const auto measure = [&] {
    service.reports.clear();
    machine.session.run_for(2 * soc::kSecond);
    return service.reports;
  };
  const auto before = measure();
  ASSERT_FALSE(before.empty());
  for (u8 count = SensorRegisters::kMaxCount; count; --count) {
    // Chips with 8-bit addresses do not receive the higher bits.
    const u16 address = count % 2 ? sensor.fifo + 0x100 : sensor.fifo;
    const SensorRegisters registers{.address = address, .count = count};
    EXPECT_EQ(service.command(kReadRegisters, bytes_of(registers)).status, IoStatus::ok);
    machine.session.run_for(7 * soc::kMillisecond);
  }
  const auto afterwards = measure();
  EXPECT_GT(afterwards.size(), before.size() * 3 / 4);
  const double expected = sensor.value(before.back());
  for (const host::HubReport& report : afterwards)
    EXPECT_NEAR(sensor.value(report), expected, std::abs(expected) / 20);
}
INSTANTIATE_TEST_SUITE_P(Chips, SensorWithFifo, testing::ValuesIn(kSensors),
                         [](const auto& info) { return std::string(info.param.chip); });

// After the host has read the FIFO, the driver restarts it. The next sample can arrive at any moment of the restart.
TEST(Bmi262, KeepsMeasuringWheneverTheHostReadsItsFifo) {
  constexpr u32 kInterval = 1'250;
  constexpr soc::Time kPeriod = kInterval * soc::kMicrosecond;
  host::HubMachine machine("hubfw", {}, {.inertial = Inertial::bmi262});
  machine.session.boot();
  host::HubService& accelerometer = machine.driver.service("accel");
  for (const auto& [key, value] :
       {std::pair(u32{kIntervalCapped}, 0u), {kReportInterval, kInterval}, {kLatency, kInterval}})
    EXPECT_EQ(accelerometer.set(key, value), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);  // the first samples come late
  for (soc::Time moment = 0; moment < kPeriod; moment += 5 * soc::kMicrosecond) {
    machine.session.run_for(kPeriod - machine.chip.now() % kPeriod + moment);
    const SensorRegisters fifo{.address = 0x2D, .count = 1};
    EXPECT_EQ(accelerometer.command(kReadRegisters, bytes_of(fifo)).status, IoStatus::ok);
    accelerometer.reports.clear();
    machine.session.run_for(5 * kPeriod);
    EXPECT_FALSE(accelerometer.reports.empty()) << moment;
  }
}

TEST(Bmi284, AnswersReadsOfAllAddresses) {
  host::HubMachine machine;
  machine.session.boot();
  for (u16 address = 0; address < 0x100; ++address) {
    const SensorRegisters registers{.address = address, .count = 2};
    EXPECT_EQ(machine.driver.service("accel").command(kReadRegisters, bytes_of(registers)).status,
              IoStatus::ok);
  }
}
}  // namespace
