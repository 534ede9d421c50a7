// Detects too much light at a front end: counts how many of its latest frames contained a saturated sample.
#pragma once
#include <algorithm>

#include "common/types.h"

struct SaturationLimits {
  u16 window = 2048;  // in 1/32768 s
  // How many saturated frames within `window` are too much at 256 frames per second. At lower rates, proportionally fewer
  // are too much.
  u8 limit = 4;

  // Returns false for invalid values, which are replaced by the minimum.
  bool set(u32 wanted_window, u32 wanted_limit);
};

class SaturationHistory {
 public:
  // Returns true if there is too much light.
  bool add(bool is_saturated, u32 period, const SaturationLimits& limits);
  void clear() { *this = {}; }
  // Clears the history, but keeps total() until the next call of add().
  void clear_frames() { std::ranges::fill(frames_, false); }
  u32 total() const { return total_; }

 private:
  static constexpr u32 kFrameCount = 32;
  u32 period_ = 0;
  bool frames_[kFrameCount] = {};  // the newest first
  u32 total_ = 0;
};
