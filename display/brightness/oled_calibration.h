// How bright the panel is for its brightness values: a power law between what its calibration says, within what it can
// show. The panel takes less for a bright picture that is mostly white.
#pragma once
#include <cstddef>
#include <optional>
#include <span>

#include "common/types.h"

constexpr u32 kNoDBV = ~0u;  // there is nothing to convert by

struct OledCalibration {
  s32 max_nits, mid_nits, min_nits;  // 16 bits behind the point
  u32 dbv_min, dbv_max, hardware_dbv_max;
  u32 gamma;  // thousandths
  u32 limits_peaks;
  struct {
    u32 light, activation, dbv;
  } peak_thresholds;

  u32 to_dbv(float nits) const;  // 0 only for 0 nits
  float to_nits(u32 dbv) const;  // negative: none
  struct PeakLimit {
    u32 dbv;
    u32 average, light, reduction;  // what it has been reckoned from
  };
  PeakLimit limit_peak(u32 dbv, float picture_level) const;
  float highest_nits() const { return static_cast<float>(max_nits) / 65536; }
};

// What the factory has measured: big-endian words. Nothing, if it has never written them.
struct MeasuredBrightness {
  s32 max_nits, min_nits;
  u32 dbv_max;
};
std::optional<MeasuredBrightness> read_measured_brightness(std::span<const std::byte> record);
