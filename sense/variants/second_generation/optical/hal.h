// Sets the LED, level and gain of single measurements of the front end. The settings are written only while the chip
// may be programmed; the next frames show whether they are in force.
#pragma once
#include "common/types.h"

extern bool hal_frame_is_stable;  // the settings written before this frame are in force

void hal_set_led(u32 resource, u32 slot, u32 led);
void hal_set_mode_preset(u32 mode);  // light for the skin contact; 0: steady, 1: modulated
void hal_set_gain(u32 measurement, u32 half, u32 gain);
void hal_set_level(u32 measurement, u32 level);  // sets the LED's level

u8 hal_gain_code(u32 gain);  // returns 0, the code of gain 3, if the gain is invalid
bool hal_gain_valid(u32 gain);

// Resets the adjustments that the chip gets when it starts, BexiteTrims, to their defaults.
void hal_trims_load();

float hal_counts_scale(s32 counts, u32 first_gain, u32 second_gain);
float hal_led_power(u32 level, u32 measurement);
