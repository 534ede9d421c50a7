// Properties of a measurement's LEDs and photodiodes for gain control.
#pragma once
#include "common/types.h"

// Classes of light.
enum LightClass : u8 {
  kInfraredLight = 0,
  kGreenLight = 1,
  kRedLight = 2,
  kDark = 7,
  kUnclassifiedLight = 8
};
u32 te_quolla_get_optical_led_wl(u32 measurement);  // returns the LightClass of the measurement's LED
// Returns the position of the measurement's LED around the glass; 255: the LED has no defined position.
u32 te_quolla_get_led_position(u32 measurement);
bool te_quolla_pd_near_led(u32 measurement, u32 photodiode);

// Margins that make agc_settle_check() tolerant, since the light may still change after an adjustment. The function
// replaces the measured light by values that pass its checks more easily:
//   LED's light, for the upper limit                                light * (1 - dimmer)
//   LED's light, for the checks for too little light (checks.h)     light * (1 + brighter)
//   daylight                                                        dark * (1 - less_dark) - offset * kPhotodiodeRange
struct AgcMargins {
  float dimmer, brighter, offset, less_dark;
};
// Gets the measurement's margins, and returns the LightClass of its LED.
u32 agc_default_limits(u32 measurement, AgcMargins* margins);

u32 agc_rate_index(u32 rate);  // supports 8, 16, 32, 64, 128 and 256 samples per second
u32 agc_rate_from_index(u32 index);
float optical_rate_scale(u32 rate);

constexpr u8 kAgcGainFactors[] = {3, 6, 9, 12, 18, 24, 48, 1, 0};  // gain factors, indexed by their codes
constexpr u32 agc_gain_from_code(u32 code) { return kAgcGainFactors[code < 8 ? code : 8]; }
u32 agc_gain_code(u32 gain);

constexpr float kPhotodiodeRange = 6'574'794;  // range of a photodiode's values
float hw_arbiter_scale_adc(s32 value, u32 gain, u32 factor);
bool optical_meas_type_active(u32 type);
