// Brings together what all algorithms ask of the front end: their requests name one scan pattern, and the chip is
// programmed with its configuration. A new one is in force once a frame says so.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"

void hw_arbiter_combined_key(u64* requests);

// Programs the front end for all requests, and starts or stops it. The front end has to accept settings now.
void hw_arbiter_apply();

struct ScanState {
  u64 requests;
  u32 pattern;
};
extern ScanState hw_arbiter_programmed, hw_arbiter_in_force;
void hw_arbiter_drive_lamps();  // if lights have been allowed or forbidden since
void hw_arbiter_take_over();    // a frame has shown the new configuration

// The chip's configuration for these requests, its number and its rate; and the one in force: null, if it rests.
u32 hw_arbiter_config_index(u64 requests);
const OpticalConfiguration& hw_arbiter_config_of(u64 requests);
const OpticalConfiguration* hw_arbiter_config_current();
u32 hw_arbiter_rate_of(u64 requests);

// Settings of a measurement's slot. Those that can't be written now are kept until the front end may be programmed.
u32 hw_arbiter_slot_bit(u32 measurement, u32 on);
u32 hw_arbiter_slot_pd(u32 measurement, u32 sub, u32 code);  // 2: not now
u32 hw_arbiter_slot_mode(u32 measurement, u32 mode);         // likewise: how its lamp is driven
void hw_arbiter_write_deferred();

extern bool hw_arbiter_frame_is_stable;  // what was written is in force
extern bool hw_arbiter_is_suspended;     // by the host
