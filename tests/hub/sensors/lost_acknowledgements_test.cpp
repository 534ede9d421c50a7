// needs: tests/hub/sensors/settings
// A chip's driver does not receive some of the chip's acknowledgements, because of a disturbance on the bus. The sensor
// must nevertheless do what its clients have requested.
#include <gtest/gtest.h>

#include "host/hub/machine.h"
#include "hub/sensors/light/protocol.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"

namespace {
using Compass = soc::Environment::Options::Compass;
using Pressure = soc::Environment::Options::Pressure;

constexpr u32 kBothAttempts = 2;  // number of lost acknowledgements with which a repeated transfer fails, too

struct Sensor {
  const char *name, *chip;
  soc::Environment::Options chips;
  soc::ChipWithFifo& (*find)(soc::Environment& chips);
  u32 first_interval, last_interval;  // in the unit of the sensor's property
  double last_rate;                   // in Hz
};

soc::ChipWithFifo& compass(soc::Environment& chips) { return chips.compass; }

const Sensor kSensors[] = {
    {"compass", "hscdtd602a", {.compass = Compass::hscdtd602a}, compass, 10'000, 20'000, 50},
    {"compass", "tld3170", {.compass = Compass::tld3170}, compass, 10'000, 20'000, 50},
    {"pressure",
     "bap482",
     {},
     [](soc::Environment& chips) -> soc::ChipWithFifo& { return chips.bap482; },
     66'666,
     16'666,
     60},
    {"pressure",
     "early_bap482",
     {.pressure = Pressure::early_bap482},
     [](soc::Environment& chips) -> soc::ChipWithFifo& { return chips.early_bap482; },
     80'000,
     40'000,
     25},
    {"als",
     "ct836",
     {},
     [](soc::Environment& chips) -> soc::ChipWithFifo& { return chips.light; },
     100,
     20,
     50},
};

struct Machine : host::HubMachine {
  explicit Machine(const soc::Environment::Options& chips)
      : HubMachine("tests/hub/sensors/settings", {}, {.environment = chips}) {
    session.boot();
  }
};

struct DisturbedSensor : testing::TestWithParam<Sensor> {};
TEST_P(DisturbedSensor, FollowsTheLastRequest) {
  const Sensor& sensor = GetParam();
  Machine machine(sensor.chips);
  soc::ChipWithFifo& chip = sensor.find(machine.board.environment);
  host::HubService& service = machine.driver.service(sensor.name);
  const bool is_light = sensor.name == std::string_view("als");
  if (is_light) {
    EXPECT_EQ(service.set(kLightCalibration, machine.board.environment.light.calibration()), IoStatus::ok);
  }
  const auto request = [&](u32 interval) {
    ignore(is_light ? service.set(kReportInterval, static_cast<u16>(interval))
                    : service.set(kReportInterval, interval));
  };
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  const auto measure = [&](soc::Time pause) {
    machine.session.run_for(pause * soc::kMillisecond);
    samples = 0;
    service.reports.clear();
    machine.session.run_for(soc::kSecond / 5);
  };
  for (u32 lost = 1, unused = 0; !unused; ++lost) {
    chip.lost_acknowledgements = {lost, kBothAttempts};
    for (const u32 interval : {sensor.first_interval, 0u, sensor.last_interval}) request(interval);
    unused = std::exchange(chip.lost_acknowledgements, {}).first;
    measure(700);
    EXPECT_NEAR(samples, sensor.last_rate / 5, 2) << lost;
    EXPECT_NEAR(static_cast<double>(service.reports.size()), sensor.last_rate / 5, 2) << lost;
    request(0);
    measure(10);
    EXPECT_EQ(samples, 0u) << lost;
  }
}
INSTANTIATE_TEST_SUITE_P(Chips, DisturbedSensor, testing::ValuesIn(kSensors),
                         [](const auto& info) { return std::string(info.param.chip); });

TEST(DisturbedStart, FindsAllSensors) {
  host::HubMachine machine("tests/hub/sensors/settings");
  soc::Environment& chips = machine.board.environment;
  for (soc::ChipWithRegisters* chip :
       std::initializer_list<soc::ChipWithRegisters*>{&chips.compass, &chips.bap482, &chips.light})
    chip->lost_acknowledgements.first = 2;
  machine.session.boot();
  for (const char* sensor : {"compass", "pressure", "als"})
    EXPECT_TRUE(machine.driver.has_service(sensor)) << sensor;
}

TEST(DisturbedCoilTest, LeavesTheCompassOff) {
  constexpr u32 kAllCoils = 32;
  Machine machine({.compass = Compass::tld3170});
  soc::Magnetometer& chip = machine.board.environment.compass;
  u32 samples = 0;
  chip.on_sample = [&](soc::Time) { ++samples; };
  for (u32 lost = 1, unused = 0; !unused; ++lost) {
    chip.lost_acknowledgements = {lost, kBothAttempts};
    ignore(machine.driver.service("compass").command(kAllCoils, bytes_of(u8{0})).status);
    unused = std::exchange(chip.lost_acknowledgements, {}).first;
    machine.session.run_for(100 * soc::kMillisecond);
    EXPECT_EQ(samples, 0u) << lost;
  }
}
}  // namespace
