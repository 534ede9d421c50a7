// The configurations of the front end with their measurements: those of our algorithms, and the host's own.
#pragma once
#include "sense/variants/first_generation/optical/scan_patterns.h"

const OpticalConfiguration& scan_configuration(u32 pattern);
const OpticalMeasurement& optical_measurement(u32 number);
bool optical_measurement_exists(u32 number);

// Returns the sub-measurements that are made, a bit for each.
u32 used_photodiodes(const OpticalConfiguration& configuration, u32 measurement);
extern bool uses_other_photodiodes;  // use the other set of photodiodes
u32 lamp_drive(const OpticalConfiguration& configuration, u32 measurement);
extern bool uses_low_drive;

// Describes a measurement of the host to gain control: `sort` and `is_watched` determine the lamp's position and
// colour.
void agc_describe_host_measurement(u32 number, u32 sort, bool is_watched);
