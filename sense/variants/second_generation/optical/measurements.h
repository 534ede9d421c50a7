// The measurements of the front end. The chip has two measuring units, called resources, which work at the same time:
// the first one measures the heart rate, and the second one the skin contact. Each measurement has an LED, and a slot
// in one of the resources. A pattern lists the measurements that are made together, one in each slot.
#pragma once
#include <span>

#include "common/types.h"

u32 hal_res(u32 measurement);    // an unknown measurement stops the image
u32 hal_tslot(u32 measurement);  // an unknown measurement stops the image
u32 hal_measurement_led(u32 measurement);

constexpr u32 kHeartRateMeasurementPatternCount = 11, kSkinMeasurementPatternCount = 4;
// Returns an empty list if the resource measures nothing in this pattern.
std::span<const u8> hal_pattern_measurements(u32 resource, u32 pattern);

// Returns the code of the sample that the given half of the photodiodes (0 or 1) takes in a measurement.
constexpr u16 sample_code_of_photodiode_half(u32 measurement, u32 half) {
  return static_cast<u16>(2 * measurement + half);
}
