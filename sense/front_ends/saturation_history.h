// Tells when a front end sees too much light: in how many of its latest frames a sample was saturated.
#pragma once
#include "common/types.h"

struct SaturationLimits {
  u16 window = 2048;  // 1/32768 s
  u8 limit = 4;       // frames, where they come 256 times a second

  bool set(u32 wanted_window, u32 wanted_limit);  // false: a wrong one counts as the least
};

class SaturationHistory {
 public:
  bool add(bool is_saturated, u32 period, const SaturationLimits& limits);  // true: that is too much
  void clear() { *this = {}; }
  u32 total() const { return total_; }

 private:
  static constexpr u32 kFrames = 32;
  u32 period_ = 0;
  bool frames_[kFrames] = {};  // the newest first
  u32 total_ = 0;
};
