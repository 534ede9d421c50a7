#include "sense/optical/gain_control/leds.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "sense/optical/gain_control/model.h"
#include "sense/optical/host/watch_calibration.h"

u8 host_leds[16];

namespace {
constexpr u32 kLedCount = kNoLed, kLedCurveCoefficientCount = 4;
constexpr float kMilliamperesPerStep = 0.702f;  // increase of an LED's current for each step of its setting

struct LedCalibration {
  u8 magic, version;
  u16 size;
  // The curve of each LED is a cubic polynomial. The calibration contains the coefficients of x^3 for all LEDs, then
  // those of x^2, those of x, and the constants.
  float curves[kLedCurveCoefficientCount][kLedCount];
  s8 frequencies[16];  // relative error of the frequency of modulated light in each slot, in 1/512
};
static_assert(sizeof(LedCalibration) <= sizeof optical_light_calibration);

const LedCalibration& led_calibration() {
  return *reinterpret_cast<const LedCalibration*>(optical_light_calibration);
}

u32 led_for_measurement(u32 measurement) {
  constexpr u8 kLedOf[] = {13, 9,  10, 11, 12, 5,  6,  7,  8, 0, 1, 2, 3, 13,
                           13, 13, 13, 13, 13, 13, 13, 13, 4, 4, 1, 3, 0, 0};
  return measurement < std::size(kLedOf) ? kLedOf[measurement] : kNoLed;
}
}  // namespace

float poly3_eval(float a, float b, float c, float d, float x) { return ((a * x + b) * x + c) * x + d; }

float quolla_get_hw_cal_led_idx(u32 current, u32 measurement) {
  constexpr float kScale = 19.656f;
  constexpr u32 kFirstOfHost = 28;
  const bool is_hosts = measurement >= kFirstOfHost && measurement - kFirstOfHost < std::size(host_leds);
  const u32 led = is_hosts ? u32{host_leds[measurement - kFirstOfHost]} : led_for_measurement(measurement);
  if (led == kNoLed) return static_cast<float>(current);
  const auto& [a, b, c, d] = led_calibration().curves;
  const float code = static_cast<float>(current);
  const float brightness =
      poly3_eval(a[led], b[led], c[led], d[led], code * kMilliamperesPerStep) * kScale / kMilliamperesPerStep;
  return led_calibration().size && std::isfinite(brightness) && brightness > 0 ? brightness : code;
}

float optical_led_power_estimate(u32 measurement, bool second, u32 current, u32, float extra) {
  // A factor for each LightClass with an LED: infrared, green and red.
  constexpr float kFactors[] = {1.0f, 1.0f, 1.0f};
  const u32 sort = te_quolla_get_optical_led_wl(measurement);
  return extra * 0.011f + (second ? 1.29f : 1.0f) * static_cast<float>(current) * kMilliamperesPerStep *
                              (sort < std::size(kFactors) ? kFactors[sort] : 1.0f);
}

bool hw_arbiter_freq_known(u32 frequency) {
  return frequency && std::ranges::find(kAgcGainFactors, frequency) != std::end(kAgcGainFactors);
}
u32 hw_arbiter_freq_index(u32 frequency) {
  return hw_arbiter_freq_known(frequency)
             ? static_cast<u32>(std::ranges::find(kAgcGainFactors, frequency) - kAgcGainFactors)
             : 0;
}

float hw_arbiter_freq_scale(u32, u32 slot) {
  return 1 + static_cast<float>(led_calibration().frequencies[slot % 16]) / 256 / 2;
}

s32 hw_arbiter_led_angle(u32 slot, u32 frequency, s32 value) {
  constexpr float kCorrection = 1.0119f, kMaxFrequency = 48;
  const float base = static_cast<float>(frequency) == kMaxFrequency ? 4.0f : 2.0f;
  return static_cast<s32>(std::lround(static_cast<float>(value) * std::numbers::pi_v<float> * kCorrection /
                                      base * hw_arbiter_freq_scale(frequency, slot)));
}
