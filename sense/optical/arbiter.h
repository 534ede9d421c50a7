// Combines the requests of all algorithms to the front end. Each generation of chips has its own implementation.
#pragma once
#include "sense/optical/algorithm.h"

// Removes the requests of all algorithms of a group. `mode_key` is the key of the group's idle mode.
void hw_arbiter_reset(u32 mode_key);
void hw_arbiter_clear_all();  // resets the algorithms' frame counters
void hw_arbiter_release(optical_alg_desc* algorithm);
// Requests the measurements that the algorithm needs in this mode, and configures the front end. Returns true if the
// front end gets a new configuration, which a frame will confirm.
bool hw_arbiter_pattern_update(optical_alg_desc* algorithm, u8 mode_key);
void hw_arbiter_switch_failed();  // called if neither the old nor the new algorithm of a switch exists
bool front_end_may_be_programmed();
void hw_arbiter_discard_configuration();  // called after the host has controlled the front end directly

// Settings of a measurement, written when the front end may be programmed.
u32 hw_arbiter_slot_flag(u32 measurement, u32 current);  // sets the current of its LED
u32 hw_arbiter_set_gain(u32 measurement, u32 photodiode, u32 code);
