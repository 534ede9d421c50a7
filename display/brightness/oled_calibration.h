// Converts between nits and the brightness values of the panel, using a power function between the calibrated points.
// For pictures that are mostly white, the panel's maximum is lower.
#pragma once
#include <cstddef>
#include <optional>
#include <span>

#include "common/types.h"

constexpr u32 kNoDBV = ~0u;  // returned if there is no calibration

struct OledCalibration {
  s32 max_nits, mid_nits, min_nits;  // with 16 fractional bits
  u32 dbv_min, dbv_max, hardware_dbv_max;
  u32 gamma;  // in thousandths
  u32 limits_peaks;
  struct {
    u32 light, activation, dbv;
  } peak_thresholds;

  u32 to_dbv(float nits) const;  // returns 0 only for 0 nits
  float to_nits(u32 dbv) const;  // returns a negative value if there is no calibration
  struct PeakBrightnessLimit {
    u32 dbv;
    u32 average, light, reduction;  // intermediate results of `limit_peak_brightness`, for the log
  };
  PeakBrightnessLimit limit_peak_brightness(u32 dbv, float picture_level) const;
  float highest_nits() const { return static_cast<float>(max_nits) / 65536; }
};

// Reads the factory's measurements, which are big-endian words. Returns nothing if they were never written.
struct MeasuredBrightness {
  s32 max_nits, min_nits;
  u32 dbv_max;
};
std::optional<MeasuredBrightness> read_measured_brightness(std::span<const std::byte> record);
