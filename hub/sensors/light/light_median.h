// Smooths flickering light by the median of the last 25 readings. A strong increase takes effect immediately.
#pragma once
#include "hub/sensors/samples.h"

class LightMedian {
 public:
  HMX_light_sample add(const HMX_light_sample& reading, u16 last_lux);
  void clear() { count_ = next_ = 0; }

 private:
  static constexpr u32 kReadingCount = 25;

  std::array<HMX_light_sample, kReadingCount> readings_{};
  u32 count_ = 0, next_ = 0;
};
