// Combines the requests of all algorithms for optical measurements, and programs the front end for them. Together, the
// requests select a scan pattern, and each scan pattern uses one of the chip's configurations. A new configuration is
// in force once a frame reports it.
#pragma once
#include "sense/optical/arbiter.h"
#include "sense/variants/first_generation/optical/scan_patterns.h"

void hw_arbiter_combined_key(u64* requests);

// Programs the front end for all requests, and starts or stops it. The front end must be ready to accept settings.
void hw_arbiter_apply();

struct SelectedScanPattern {
  u64 requests;
  u32 pattern;
};
extern SelectedScanPattern hw_arbiter_programmed, hw_arbiter_in_force;
void hw_arbiter_update_leds();            // call when the permission to use the LEDs may have changed
void hw_arbiter_confirm_configuration();  // call when a frame has reported the new configuration

// These functions return the configuration, its index or its rate for the given requests. hw_arbiter_config_current()
// returns the configuration in force, or null while the chip is idle.
u32 hw_arbiter_config_index(u64 requests);
const OpticalConfiguration& hw_arbiter_config_of(u64 requests);
const OpticalConfiguration* hw_arbiter_config_current();
u32 hw_arbiter_rate_of(u64 requests);

// Change the settings of a measurement's slot. Settings that cannot be written now are stored until the front end may
// be programmed.
u32 hw_arbiter_slot_bit(u32 measurement, u32 on);
u32 hw_arbiter_slot_pd(u32 measurement, u32 sub, u32 code);  // returns 2 if the setting cannot be written now
// `mode`: how the LED is driven; returns 2 if it cannot be written now.
u32 hw_arbiter_slot_mode(u32 measurement, u32 mode);
void hw_arbiter_write_deferred_settings();

extern bool hw_arbiter_frame_is_stable;  // the settings written last are in force
extern bool hw_arbiter_is_suspended;     // the host has suspended the arbiter
