// Combines the requests of all algorithms to the front end: together they select one scan pattern, and the chip is
// programmed with its configuration. A new configuration is in force once a frame reports it.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"

void hw_arbiter_combined_key(u64* requests);

// Programs the front end for all requests, and starts or stops it. The front end must be ready to accept settings.
void hw_arbiter_apply();

struct ScanState {
  u64 requests;
  u32 pattern;
};
extern ScanState hw_arbiter_programmed, hw_arbiter_in_force;
void hw_arbiter_drive_lamps();  // if the lights were allowed or forbidden since the last call
void hw_arbiter_take_over();    // call when a frame has reported the new configuration

// The chip's configuration for these requests, its number and its rate; and the one in force: null, if it rests.
u32 hw_arbiter_config_index(u64 requests);
const OpticalConfiguration& hw_arbiter_config_of(u64 requests);
const OpticalConfiguration* hw_arbiter_config_current();
u32 hw_arbiter_rate_of(u64 requests);

// Settings of a measurement's slot. Those that can't be written now are kept until the front end may be programmed.
u32 hw_arbiter_slot_bit(u32 measurement, u32 on);
u32 hw_arbiter_slot_pd(u32 measurement, u32 sub, u32 code);  // 2: cannot be written now
u32 hw_arbiter_slot_mode(u32 measurement, u32 mode);  // how the lamp is driven; 2: cannot be written now
void hw_arbiter_write_deferred();

extern bool hw_arbiter_frame_is_stable;  // the settings written last are in force
extern bool hw_arbiter_is_suspended;     // by the host
