// What the host has measured of this watch's lamps, and what that makes of currents and frequencies.
#pragma once
#include "common/types.h"

// Of the measurements that the host describes itself.
constexpr u8 kNoLamp = 13;
extern u8 host_lamps[16];

float poly3_eval(float a, float b, float c, float d, float x);

// How bright the lamp of a measurement is at this current; the current itself while there is no calibration.
float quolla_get_hw_cal_led_idx(u32 current, u32 measurement);

float optical_led_power_estimate(u32 measurement, bool second, u32 current, u32 code, float extra);

// Light that is modulated: frequencies have codes, and each slot of the chip is a little off.
u32 hw_arbiter_freq_index(u32 frequency);  // 0 also where there is no such frequency
bool hw_arbiter_freq_known(u32 frequency);
float hw_arbiter_freq_scale(u32 frequency, u32 slot);
s32 hw_arbiter_led_angle(u32 slot, u32 frequency, s32 value);
