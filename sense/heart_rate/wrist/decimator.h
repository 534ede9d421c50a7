// Reduces 100 samples per second to 8 for each axis, first by a factor of 2.5 and then by 5.
#pragma once
#include <array>

#include "common/types.h"

class Decimator {
 public:
  static constexpr u32 kAxisCount = 3, kBlockSize = 8;

  Decimator();
  void reset();
  bool add(const float (&values)[kAxisCount]);  // returns true if a block is complete
  const std::array<std::array<s32, kBlockSize>, kAxisCount>& block() const { return block_; }  // in 1/2^26 g

  bool has_started() const { return has_started_; }

 private:
  static constexpr u32 kFirstFilterLength = 128, kSecondFilterLength = 256, kWarmUpOutputCount = 30;
  template <u32 taps>
  struct Window {  // the newest value first
    std::array<float, taps> values;
    void push(float value);
  };
  float filter_first_stage(u32 axis) const;
  float filter_second_stage(u32 axis) const;
  bool add_output();

  std::array<float, kFirstFilterLength> first_;
  std::array<float, kSecondFilterLength> second_;
  Window<kFirstFilterLength> first_windows_[kAxisCount];
  Window<kSecondFilterLength> second_windows_[kAxisCount];
  // `takes_two_`: the next output follows after two samples, otherwise after three.
  bool has_started_, takes_two_;
  u32 samples_, halves_, warm_up_, next_;
  std::array<std::array<s32, kBlockSize>, kAxisCount> block_{};
};
