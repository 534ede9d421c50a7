#include "sense/variants/first_generation/optical/light_power.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <iterator>

#include "sense/optical/gain_control/model.h"
#include "sense/optical/host/watch_calibration.h"

namespace {
const PowerCalibration& power_calibration() {
  return *reinterpret_cast<const PowerCalibration*>(optical_power_calibration);
}

constexpr float kReferenceCurrent = 20, kReferenceTemperature = 25;

float light_power_at(const PowerCalibration::Light& light, u32 current, float temperature) {
  constexpr float kUnit = 0.7f, kExponents[] = {0.5f, 0.4f, 0.3f, 0.2f};
  const float milliamperes = static_cast<float>(current) * kUnit;
  const float distance = std::max(milliamperes - light.start, 0.0f),
              normal = std::max(kReferenceCurrent - light.start, 0.0f);
  float power = light.offset + light.slope * (milliamperes - kReferenceCurrent) +
                light.per_degree * (temperature - kReferenceTemperature);
  for (u32 i = 0; i < std::size(kExponents); ++i)
    power += light.roots[i] * (std::pow(distance, kExponents[i]) - std::pow(normal, kExponents[i]));
  return power;
}
}  // namespace

namespace {
using Thermistor = decltype(PowerCalibration::thermistor);

Thermistor thermistor() {
  return power_calibration().size ? power_calibration().thermistor
                                  : Thermistor{0.00062906003f, 0.00029586f, 0};
}

s32 thermistor_temperature(u32 voltage, const Thermistor& thermistor) {
  constexpr float kResistor = 8000, kZero = 273.15f;
  constexpr u32 kFullScale = 4096;
  if (!voltage || voltage >= kFullScale) return 0;
  const auto [a, b, c] = thermistor;
  const float logarithm =
      std::log(kResistor * static_cast<float>(voltage) / static_cast<float>(kFullScale - voltage));
  const float kelvin = 1 / (a + b * logarithm + c * logarithm * logarithm * logarithm);
  return static_cast<s32>((kelvin - kZero) * 128 + 0.5f);
}

constexpr u32 kCalibratedLedCount = 4;  // number of LEDs in each row of the calibration
u32 led_number(const OpticalSample& sample) {
  constexpr u32 kFirstBit = 2;
  return static_cast<u32>(std::countr_zero(led_mask(sample))) - kFirstBit;
}
}  // namespace

// Converts the thermistor's voltage. The last result is cached, since the voltage hardly changes.
s32 temperature_from_voltage(u32 voltage) {
  static struct {
    u32 voltage;
    Thermistor thermistor;
    s32 temperature;
  } last;
  const Thermistor current = thermistor();
  if (voltage != last.voltage || current != last.thermistor)
    last = {voltage, current, thermistor_temperature(voltage, current)};
  return last.temperature;
}

// Estimates the light power of each measurement whose LED is calibrated, from the first sample of the measurement.
void estimate_light_power(OpticalFrame& frame) {
  constexpr u32 kMax = std::size(decltype(LightPower::power){});
  LightPower& estimates = frame.power;
  estimates = {};
  std::memset(estimates.measurement, 0xFF, sizeof estimates.measurement);
  if (!power_calibration().size) return;
  const float temperature = static_cast<float>(frame.temperature) / 128;
  u32 last = 0xFFFF;
  for (u32 i = 0; i < frame.sample_codes.count && estimates.count < kMax; ++i) {
    const OpticalSample& sample = frame.sample[i];
    const u32 measurement = frame.sample_codes.codes[i] / 4u, led = led_number(sample);
    const bool is_first = measurement != last;
    last = measurement;
    if (!is_first || led >= kCalibratedLedCount ||
        (sample.mark != kInfraredLight && sample.mark != kRedLight))
      continue;
    const float power =
        light_power_at(power_calibration().lights[sample.mark / 2][led], sample.current, temperature);
    estimates.power[estimates.count] = static_cast<u32>(std::max(power, 0.0f) * 128 + 0.5f);
    estimates.measurement[estimates.count++] = static_cast<u16>(measurement);
  }
}
