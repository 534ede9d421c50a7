// The heart rates of the last fifteen minutes, and which one lies in their middle.
#pragma once
#include <array>

#include "common/types.h"

class RateHistory {
 public:
  void add(u32 heart_rate);                  // every five seconds; 0: there is none
  float median() const;                      // 0: there was none yet
  float irregularity(u32 heart_rate) const;  // how far it lies from there, up to 1; 0 in the first minutes

 private:
  static constexpr u32 kLength = 180, kHighestRate = 192;

  std::array<u8, kLength> rates_{};
  std::array<u8, kHighestRate + 1> counts_{kLength};
  u32 next_ = 0, added_ = 0;
};
