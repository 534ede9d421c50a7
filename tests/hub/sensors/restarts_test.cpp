// needs: images/hubfw
// After a short power loss, a sensor has lost its settings. It must be configured again and measure as before.
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/sensors/adc/protocol.h"
#include "hub/sensors/inertial/bmi284/registers.h"
#include "hub/sensors/inertial/bmi284tc/registers.h"
#include "hub/sensors/light/protocol.h"
#include "hub/sensors/samples.h"

namespace {
using Inertial = soc::HubBoardOptions::InertialSensor;
using Compass = soc::Environment::Options::Compass;
using Pressure = soc::Environment::Options::Pressure;

constexpr u32 kRange = 6, kSuspended = 53;

struct Sensor {
  const char* name;
  const char* chip;
  soc::HubBoardOptions board;
  soc::ChipWithRegisters& (*find)(soc::HubBoard& board);
  void (*begin)(host::HubService& sensor, soc::HubBoard& board);
};

template <u32 interval>
void request(host::HubService& sensor, soc::HubBoard&) {
  EXPECT_EQ(sensor.set(kReportInterval, interval), IoStatus::ok);
}
void request_of_range(host::HubService& sensor, soc::HubBoard& board) {
  EXPECT_EQ(sensor.set(kRange, u32{16}), IoStatus::ok);
  request<20'000>(sensor, board);
}
soc::ChipWithRegisters& imu(soc::HubBoard& board) { return *board.imu; }
soc::ChipWithRegisters& compass(soc::HubBoard& board) { return board.environment.compass; }

const Sensor kSensors[] = {
    {"accel", "bmi284", {.inertial = Inertial::bmi284}, imu, request_of_range},
    {"accel", "bmi284tc", {.inertial = Inertial::bmi284tc}, imu, request_of_range},
    {"accel", "bmi262", {.inertial = Inertial::bmi262}, imu, request_of_range},
    {"compass", "hscdtd602a", {.environment = {.compass = Compass::hscdtd602a}}, compass, request<20'000>},
    {"compass", "tld3170", {.environment = {.compass = Compass::tld3170}}, compass, request<20'000>},
    {"pressure",
     "bap482",
     {},
     [](soc::HubBoard& board) -> soc::ChipWithRegisters& { return board.environment.bap482; },
     request<40'000>},
    {"pressure",
     "early_bap482",
     {.environment = {.pressure = Pressure::early_bap482}},
     [](soc::HubBoard& board) -> soc::ChipWithRegisters& { return board.environment.early_bap482; },
     request<40'000>},
    {"sip-temp",
     "tmp117",
     {},
     [](soc::HubBoard& board) -> soc::ChipWithRegisters& { return board.environment.package_temperature; },
     request<100'000>},
    {"als",
     "ct836",
     {},
     [](soc::HubBoard& board) -> soc::ChipWithRegisters& { return board.environment.light; },
     [](host::HubService& light, soc::HubBoard& board) {
       EXPECT_EQ(light.set(kLightCalibration, board.environment.light.calibration()), IoStatus::ok);
       EXPECT_EQ(light.set(kReportInterval, u16{43}), IoStatus::ok);
     }},
    {"batt-adc",
     "sn1902036",
     {},
     [](soc::HubBoard& board) -> soc::ChipWithRegisters& { return board.environment.converter; },
     [](host::HubService& battery, soc::HubBoard& board) {
       board.environment.converter.inputs[soc::Sn1902036::kBatteryInputIndex] = 100;
       EXPECT_EQ(battery.command(kAdcStart, bytes_of(u32{31'250})).status, IoStatus::ok);
     }},
};

struct RestartedSensor : testing::TestWithParam<Sensor> {};
TEST_P(RestartedSensor, MeasuresAsBefore) {
  const Sensor& sensor = GetParam();
  host::HubMachine machine("hubfw", {}, sensor.board);
  machine.session.boot();
  host::HubService& service = machine.driver.service(sensor.name);
  const auto measure = [&] {
    for (int i = 0; i < 20; ++i) {  // a client that repeats its request must not delay the recovery
      sensor.begin(service, machine.board);
      machine.session.run_for(100 * soc::kMillisecond);
    }
    service.reports.clear();
    machine.session.run_for(soc::kSecond);
    return service.reports;
  };
  soc::ChipWithRegisters& chip = sensor.find(machine.board);
  const auto before = measure();
  ASSERT_FALSE(before.empty());
  const std::vector written_registers(chip.register_contents().begin(), chip.register_contents().end());
  chip.reset();
  const auto afterwards = measure();
  for (u64 i = 0; i < written_registers.size(); ++i)
    EXPECT_EQ(chip.register_contents()[i], written_registers[i]) << std::hex << i;
  EXPECT_NEAR(static_cast<double>(afterwards.size()), static_cast<double>(before.size()), 2);
  if (afterwards.empty() || sensor.begin != request_of_range) return;
  const auto gravity = [](const host::HubReport& report) {
    return from_q16(Reader(report.data).read<HMX_motion_sample>().z);
  };
  EXPECT_NEAR(gravity(afterwards.back()), gravity(before.back()), 0.01);
}

// The power loss is not noticed while the sensor has no clients.
struct UnusedSensor : RestartedSensor {};
TEST_P(UnusedSensor, IsConfiguredAgainAfterAPowerLoss) {
  const Sensor& sensor = GetParam();
  host::HubMachine machine("hubfw", {}, sensor.board);
  machine.session.boot();
  host::HubService& service = machine.driver.service(sensor.name);
  soc::ChipWithRegisters& chip = sensor.find(machine.board);
  const auto written_registers = [&] {
    machine.session.run_for(soc::kSecond);
    return std::vector(chip.register_contents().begin(), chip.register_contents().end());
  };
  sensor.begin(service, machine.board);
  const auto before = written_registers();
  ASSERT_EQ(service.set(kSuspended, u32{1}), IoStatus::ok);
  ASSERT_NE(written_registers(), before);
  chip.reset();
  ASSERT_EQ(service.set(kSuspended, u32{0}), IoStatus::ok);
  const auto afterwards = written_registers();
  for (u64 i = 0; i < before.size(); ++i) EXPECT_EQ(afterwards[i], before[i]) << std::hex << i;

  // Now the sensor is suspended before the driver notices that the samples are missing.
  chip.reset();
  ASSERT_EQ(service.set(kSuspended, u32{1}), IoStatus::ok);
  ASSERT_EQ(service.set(kSuspended, u32{0}), IoStatus::ok);
  const auto at_last = written_registers();
  for (u64 i = 0; i < before.size(); ++i) EXPECT_EQ(at_last[i], before[i]) << std::hex << i;
}

// If only the image restarts, the sensors keep their power, and are still measuring with their previous settings.
TEST(RestartedImage, ConfiguresRunningSensorsAgain) {
  constexpr u32 kBatteryResistorPin = 70;
  host::HubMachine machine;
  soc::Environment& sensors = machine.board.environment;
  sensors.converter.inputs[soc::Sn1902036::kBatteryInputIndex] = 100;
  machine.session.boot();
  const auto find = [&](const char* name) -> host::HubService& { return machine.driver.service(name); };
  EXPECT_EQ(find("pressure").set(kReportInterval, u32{4'166}), IoStatus::ok);
  EXPECT_EQ(find("als").set(kLightCalibration, sensors.light.calibration()), IoStatus::ok);
  EXPECT_EQ(find("als").set(kReportInterval, u16{43}), IoStatus::ok);
  EXPECT_EQ(find("batt-adc").command(kAdcStart, bytes_of(u32{31'250})).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);

  machine.restart();
  ASSERT_TRUE(machine.session.run_until(machine.session.is_up, soc::kSecond));
  EXPECT_FALSE(machine.board.pins.level(kBatteryResistorPin)) << "it needs power";
  u32 pressures = 0, lights = 0;
  sensors.bap482.on_sample = [&](soc::Time) { ++pressures; };
  sensors.light.on_sample = [&](soc::Time) { ++lights; };
  EXPECT_EQ(find("batt-adc").command(kAdcStart, bytes_of(u32{31'250})).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  const u32 interval = Reader(find("pressure").get(kReportInterval).data).read<u32>();
  EXPECT_NEAR(pressures, 1'000'000 / interval, 1);
  EXPECT_EQ(lights, 0u) << "nobody has requested it";
  EXPECT_GT(find("batt-adc").reports.size(), 25u);

  find("als").reports.clear();
  EXPECT_EQ(find("als").set(kLightCalibration, sensors.light.calibration()), IoStatus::ok);
  EXPECT_EQ(find("als").set(kReportInterval, u16{43}), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_FALSE(find("als").reports.empty()) << "the last sample from before the restart was not read";
}

// The chip decimates the gyroscope's samples, with a smaller factor after the restart.
TEST(RestartedImage, MeasuresRotationsAtTheRequestedRate) {
  host::HubMachine machine("hubfw", {}, {.inertial = Inertial::bmi282});
  machine.session.boot();
  const auto count_rotations = [&](u32 acceleration_interval) {
    host::HubService& gyroscope = machine.driver.service("gyro");
    EXPECT_EQ(machine.driver.service("accel").set(kReportInterval, acceleration_interval), IoStatus::ok);
    EXPECT_EQ(gyroscope.set(kReportInterval, u32{10'000}), IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    gyroscope.reports.clear();
    machine.session.run_for(soc::kSecond);
    return static_cast<double>(gyroscope.reports.size());
  };
  EXPECT_NEAR(count_rotations(1'250), 100, 2);
  machine.restart();
  ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
  EXPECT_NEAR(count_rotations(5'000), 100, 2);
}

// While the driver starts the chip, it opens a hidden page, on which some registers have other values.
TEST(RestartedImage, UsesASensorWhoseStartWasInterrupted) {
  const struct {
    Inertial chip;
    u32 page_register;
    u16 hidden_page;
  } cases[] = {{Inertial::bmi284, bmi284::kPage, bmi284::kPatchPage},
               {Inertial::bmi284tc, bmi284tc::kPage, bmi284tc::kPageUnlockedValue}};
  for (const auto& [chip, page_register, hidden_page] : cases) {
    host::HubMachine machine("hubfw", {}, {.inertial = chip});
    machine.session.start();
    ASSERT_TRUE(machine.session.run_until([&] {
      return Reader(machine.board.imu->register_contents().subspan(page_register)).read<u16>() == hidden_page;
    }));
    machine.restart();
    ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
    host::HubService& accelerometer = machine.driver.service("accel");
    ignore(accelerometer.set(kReportInterval, u32{10'000}));
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_FALSE(accelerometer.reports.empty()) << hidden_page;
  }
}

const auto name_of = [](const auto& info) { return std::string(info.param.chip); };
INSTANTIATE_TEST_SUITE_P(Chips, RestartedSensor, testing::ValuesIn(kSensors), name_of);
// The sensors from "sip-temp" on cannot be suspended.
const Sensor* const kEnd = std::ranges::find(kSensors, std::string_view("sip-temp"), &Sensor::name);
INSTANTIATE_TEST_SUITE_P(Chips, UnusedSensor, testing::ValuesIn(std::begin(kSensors), kEnd), name_of);
}  // namespace
