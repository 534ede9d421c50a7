// The scan patterns of the front end. Algorithms request measurements by bits; all their bits together select one of
// some 70 scan patterns, and each pattern uses one of 32 configurations of the chip.
#pragma once
#include <span>
#include <string_view>

#include "common/types.h"

constexpr u32 kMeasurementCount = 28, kScanPatternCount = 69, kNoScanPattern = 34, kHostScanPatternIndex = 67;
constexpr u64 kHostRequestFlag = 1 << 19;  // the request for kHostScanPatternIndex; contains no rate

// A measurement of the front end: a slot of the chip with its light and photodiodes.
struct OpticalMeasurement {
  u8 slot, type, is_monitored;
  u8 photodiodes[4];  // a photodiode code for each of the four sub-measurements
};
extern const OpticalMeasurement kOpticalMeasurements[kMeasurementCount];

struct OpticalConfiguration {
  static constexpr u32 kMaxPatterns = 8;
  using MeasurementPattern = std::basic_string_view<char>;  // the numbers of its measurements in their order

  u16 rate;                   // frames per second
  std::string_view sequence;  // indices into `patterns` as digits, in the order of measuring
  MeasurementPattern patterns[kMaxPatterns];
  bool selects_all = false;

  u32 pattern_at(u32 position) const { return static_cast<u32>(sequence[position] - '0'); }
  // Returns the sub-measurements to make, with one bit for each. Bits 4 to 7 apply normally, and bits 0 to 3 if the
  // host has set `uses_other_photodiodes` (measurements.h).
  u8 photodiode_selection(u32 measurement) const;
};

bool has_scan_pattern(u64 requests);
u32 scan_pattern_for(u64 requests);  // stops the image if the requests have no pattern
u32 configuration_index(u32 pattern);
const OpticalConfiguration& configuration_for_pattern(u32 pattern);

// Return how often per second a group of algorithms requests measurements (hw_arbiter_rate()) or motion samples
// (hw_arbiter_rate2()); 0: never. `requests` has a bit for each possible rate. The bit for 256 per second only counts
// in the heart-rate group, and only if `flag` is set.
u32 hw_arbiter_rate(u32 group, u64 requests, bool flag);
u32 hw_arbiter_rate2(u32 group, u64 requests, bool flag);
