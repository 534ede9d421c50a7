// What gain control knows about the lights and photodiodes of a measurement.
#pragma once
#include "common/types.h"

// Sorts of light
enum LightClass : u8 { kInfraredLight = 0, kGreenLight = 1, kRedLight = 2, kDark = 7, kOtherLight = 8 };
u32 te_quolla_get_optical_led_wl(u32 measurement);  // LightClass, and others that nothing depends on
u32 te_quolla_get_led_position(u32 measurement);    // around the glass; 255: nowhere
bool te_quolla_pd_near_led(u32 measurement, u32 sub);

// By how much a measurement may change after the search, as shares of its light, of the range and of its darkness.
struct AgcMargins {
  float dimmer, brighter, offset, less_dark;
};
u32 agc_default_limits(u32 measurement, AgcMargins* margins);  // LightClass

u32 agc_rate_index(u32 rate);  // 8, 16, 32, 64, 128, 256 a second
u32 agc_rate(u32 index);
float optical_rate_scale(u32 rate);

constexpr u8 kAgcGains[] = {3, 6, 9, 12, 18, 24, 48, 1, 0};  // by code
constexpr u32 agc_gain(u32 code) { return kAgcGains[code < 8 ? code : 8]; }
u32 agc_gain_code(u32 gain);

constexpr float kRange = 6'574'794;  // of a photodiode's values
float hw_arbiter_scale_adc(s32 value, u32 gain, u32 factor);
bool optical_meas_type_active(u32 type);
