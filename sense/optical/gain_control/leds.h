// The calibration of this watch's LEDs, and conversions of currents and frequencies.
#pragma once
#include "common/types.h"

// The host can define 16 measurements. `host_leds` contains the LED of each; kNoLed: it has none.
constexpr u8 kNoLed = 13;
extern u8 host_leds[16];

float poly3_eval(float a, float b, float c, float d, float x);

// Returns the brightness of a measurement's LED at this current, or the current if there is no calibration.
float quolla_get_hw_cal_led_idx(u32 current, u32 measurement);

float optical_led_power_estimate(u32 measurement, bool second, u32 current, u32 code, float extra);

// Frequencies of modulated light. Each nominal frequency has a code. The actual frequency differs slightly between the
// chip's slots, which the calibration corrects.
u32 hw_arbiter_freq_index(u32 frequency);  // returns the frequency's code; for unknown frequencies 0
bool hw_arbiter_freq_known(u32 frequency);
float hw_arbiter_freq_scale(u32 frequency, u32 slot);
s32 hw_arbiter_led_angle(u32 slot, u32 frequency, s32 value);
