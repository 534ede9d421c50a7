// Brings together what all algorithms ask of the front end. Each generation of chips has its own.
#pragma once
#include "sense/optical/algorithm.h"

// 0, 9 or 11: the group that idles in this mode asks for nothing any more.
void hw_arbiter_reset(u32 mode_key);
void hw_arbiter_clear_all();  // the algorithms' counts of frames
void hw_arbiter_release(optical_alg_desc* algorithm);
// Asks for what the algorithm needs in this mode, and has the front end measure it. True: it takes a new configuration,
// which a frame will confirm.
bool hw_arbiter_pattern_update(optical_alg_desc* algorithm, u8 mode_key);
void hw_arbiter_switch_failed();  // neither of its algorithms is there
bool front_end_may_be_programmed();
void hw_arbiter_forget();  // how the front end was programmed: the host has done it since

// Of a measurement, written when the front end may be programmed.
u32 hw_arbiter_slot_flag(u32 measurement, u32 current);  // of its light
u32 hw_arbiter_slot_gain(u32 measurement, u32 sub, u32 code);
