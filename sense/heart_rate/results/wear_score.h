// How surely the watch is worn, from how much the wrist moved in the last 50 windows: a wrist is never as still as a table.
#pragma once
#include <array>

#include "common/types.h"

class WearScore {
 public:
  void push(float variance) {
    variances_[next_] = variance;
    next_ = (next_ + 1) % kWindows;
    if (count_ < kWindows) ++count_;
  }
  u8 value() const;  // 0 until there are enough of them

 private:
  static constexpr u32 kWindows = 50;
  std::array<float, kWindows> variances_{};
  u32 next_ = 0, count_ = 0;
};
