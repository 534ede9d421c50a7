#include "sense/optical/gain_control/model.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "sense/optical/frame.h"
#include "sense/optical/gain_control/generation.h"

const AgcMeasurementInfo& agc_measurement_info(u32 number) {
  static constexpr AgcMeasurementInfo kUnknown;
  const auto measurements = kAgcHardwareTraits.measurements;
  return number < measurements.size() ? measurements[number] : kUnknown;
}

u32 te_quolla_get_optical_led_wl(u32 measurement) { return agc_measurement_info(measurement).light; }
u32 te_quolla_get_led_position(u32 measurement) { return agc_measurement_info(measurement).position; }

bool te_quolla_pd_near_led(u32 measurement, u32 photodiode) {
  const u32 position = te_quolla_get_led_position(measurement);
  return position < 4 && (photodiode == position || photodiode == (position + 1) % 4);
}

u32 agc_default_limits(u32 measurement, AgcMargins* margins) {
  *margins = {.dimmer = 0.05f, .brighter = 0.05f, .offset = 0.0084f, .less_dark = 0.1f};
  return te_quolla_get_optical_led_wl(measurement);
}

u32 agc_rate_index(u32 rate) {
  return std::has_single_bit(rate) && rate >= 8 && rate <= 128 ? static_cast<u32>(std::countr_zero(rate)) - 3
                                                               : 5;
}
u32 agc_rate_from_index(u32 index) { return 8u << index; }

float optical_rate_scale(u32 rate) {
  constexpr float kFactors[] = {1, 1, 1, 1, 1, 1};
  return kFactors[agc_rate_index(rate)] * static_cast<float>(rate);
}

u32 agc_gain_code(u32 gain) {
  const auto found = std::ranges::find(kAgcGainFactors, gain);
  const u32 code = static_cast<u32>(found - kAgcGainFactors);
  return code < 8 ? code : 1;
}

float hw_arbiter_scale_adc(s32 value, u32 gain, u32 factor) {
  return gain && factor ? static_cast<float>(value) * kLightPerAdcCount / static_cast<float>(gain * factor)
                        : 0;
}

bool optical_meas_type_active(u32 type) {
  constexpr u32 kFirstPlain = 2, kLastPlain = 5;  // steady light
  constexpr u32 kSkinWithLed = 10,
                kSkinWithoutLed = 11;  // steady light for skin contact, second generation only
  return (type >= kFirstPlain && type <= kLastPlain) || type == kSkinWithLed || type == kSkinWithoutLed;
}
