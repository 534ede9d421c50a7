// The heart rates of the last fifteen minutes, and their median.
#pragma once
#include <array>

#include "common/types.h"

class RecentHeartRates {
 public:
  void add(u32 heart_rate);                  // call every five seconds; 0: no heart rate
  float median() const;                      // returns 0 while there is no heart rate
  float irregularity(u32 heart_rate) const;  // distance from the median, up to 1; 0 in the first minutes

 private:
  static constexpr u32 kLength = 180, kMaxHeartRate = 192;

  std::array<u8, kLength> rates_{};
  std::array<u8, kMaxHeartRate + 1> counts_{kLength};
  u32 next_ = 0, added_ = 0;
};
