// The configurations of the front end and their measurements: the firmware's own, and those that the host defines.
#pragma once
#include "sense/variants/first_generation/optical/scan_patterns.h"

const OpticalConfiguration& scan_pattern_configuration(u32 pattern);
const OpticalMeasurement& optical_measurement(u32 number);
bool optical_measurement_exists(u32 number);

// Returns which photodiodes a measurement uses, with one bit for each.
u32 used_photodiodes(const OpticalConfiguration& configuration, u32 measurement);
// Whether the host has selected the second set of photodiodes; see OpticalConfiguration::photodiode_selection().
extern bool uses_other_photodiodes;
u32 led_drive_mode(const OpticalConfiguration& configuration, u32 measurement);
extern bool uses_low_drive;

// Passes the LED of a host-defined measurement to gain control. `kind` and `is_monitored` are the values `light` and
// `is_monitored` of QuollaSlot::Photodiode; only both together determine the position and colour of the LED.
void agc_set_host_measurement(u32 number, u32 kind, bool is_monitored);
