#include "sense/variants/first_generation/optical/light_power.h"

#include <gtest/gtest.h>

#include "sense/optical/algorithm.h"
#include "sense/optical/host/watch_calibration.h"

namespace {
// Measurements 5 and 9 have the same LED number, but different kinds of light, which have their own calibrations.
TEST(LightPower, UsesTheCalibrationOfTheLedThatWasOn) {
  constexpr u16 kFirstLed = 4, kFourthLed = kFirstLed << 3, kOtherColour = kFirstLed << 4;
  constexpr struct {
    u32 measurement;
    u16 light;
    u8 kind;
    u32 power;  // 0: the LED has no calibration
  } kCases[] = {{5, kFirstLed, 2, 5}, {9, kFirstLed, 0, 1}, {8, kFourthLed, 2, 8}, {1, kOtherColour, 0, 0}};
  auto& calibration = *reinterpret_cast<PowerCalibration*>(optical_power_calibration);
  calibration = {.size = sizeof calibration};
  float power = 0;
  for (auto& kind : calibration.lights)
    for (PowerCalibration::Light& led : kind) led.offset = ++power;
  for (const auto& [measurement, light, kind, wanted] : kCases) {
    OpticalFrame frame{};
    frame.sample_codes.count = 1;
    frame.sample_codes.codes[0] = sample_code(measurement, 0);
    frame.sample[0] = {.selections = {1, light}, .mark = kind};
    estimate_light_power(frame);
    const u32 count = frame.power.count, first = frame.power.power[0];
    EXPECT_EQ(count, wanted != 0);
    EXPECT_EQ(first, 128 * wanted) << measurement;
  }
}

TEST(LightPower, TemperatureUsesTheLatestCalibration) {
  constexpr u32 kVoltage = 2048;
  auto& calibration = *reinterpret_cast<PowerCalibration*>(optical_power_calibration);
  calibration = {};
  EXPECT_EQ(temperature_from_voltage(kVoltage) / 128, 30);
  calibration = {.size = sizeof calibration, .thermistor = {0.00062906003f, 0.0003f, 0}};
  EXPECT_EQ(temperature_from_voltage(kVoltage) / 128, 27);
}
}  // namespace
