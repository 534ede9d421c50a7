// The scan patterns of the front end. Algorithms request measurements by bits; all their bits together select one of
// some 70 scan patterns, and each pattern uses one of 32 configurations of the chip.
#pragma once
#include <span>
#include <string_view>

#include "common/types.h"

constexpr u32 kMeasurements = 28, kScanPatterns = 69, kNoPattern = 34, kHostPattern = 67;

// A way to measure: a slot of the chip with its light and photodiodes.
struct OpticalMeasurement {
  u8 slot, type, is_watched;
  u8 photodiodes[4];  // codes, for each sub-measurement
};
extern const OpticalMeasurement kOpticalMeasurements[kMeasurements];

struct OpticalConfiguration {
  static constexpr u32 kMostPatterns = 7;
  using Pattern = std::basic_string_view<char>;  // of measurements, one after the other

  u16 rate;                   // frames per second
  std::string_view sequence;  // of patterns, as digits
  Pattern patterns[kMostPatterns];
  bool selects_all = false;

  u32 pattern_at(u32 position) const { return static_cast<u32>(sequence[position] - '0'); }
  u8 selection(
      u32 measurement) const;  // of its sub-measurements, a bit each; the high half counts, or the low one
};

bool has_scan_pattern(u64 requests);
u32 scan_pattern_of(u64 requests);  // stops the image if the requests have no pattern
u32 configuration_index(u32 pattern);
const OpticalConfiguration& configuration_of(u32 pattern);

// Return the rate of a group's measurements, and the rate of its motion samples, by the upper bits of a request. 0:
// none.
u32 hw_arbiter_rate(u32 group, u64 requests, bool flag);
u32 hw_arbiter_rate2(u32 group, u64 requests, bool flag);
