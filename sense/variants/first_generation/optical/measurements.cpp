#include "sense/variants/first_generation/optical/measurements.h"

#include "sense/variants/first_generation/orvane/orvane_pri.h"
#include "sense/variants/first_generation/quolla/quolla.h"

bool uses_other_photodiodes, uses_low_drive;

const OpticalConfiguration& scan_pattern_configuration(u32 pattern) {
  return pattern == kHostScanPatternIndex ? quolla_configuration() : configuration_for_pattern(pattern);
}

const OpticalMeasurement& optical_measurement(u32 number) {
  return number < kMeasurementCount ? kOpticalMeasurements[number] : quolla_measurement(number);
}

bool optical_measurement_exists(u32 number) { return number < kMeasurementCount + kMaxQuollaSlots; }

namespace {
u32 photodiode_selections(const OpticalConfiguration& configuration, u32 measurement) {
  return measurement < kMeasurementCount ? configuration.photodiode_selection(measurement)
                                         : quolla_sub_measurement_mask(measurement);
}
}  // namespace

u32 used_photodiodes(const OpticalConfiguration& configuration, u32 measurement) {
  const u32 both = photodiode_selections(configuration, measurement);
  return uses_other_photodiodes ? both & 15 : both >> 4;
}
u32 led_drive_mode(const OpticalConfiguration& configuration, u32 measurement) {
  const u32 both = photodiode_selections(configuration, measurement);
  if (!orvane_pri.saturation.is_allowed && optical_measurement(measurement).is_monitored) return 0;
  return uses_low_drive ? both & 15 : both >> 4;
}
