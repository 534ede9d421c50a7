// A score for the probability that the watch is worn, calculated from the wrist's movement in the latest 50 windows.
// The less the wrist moves, the higher the score.
#pragma once
#include "common/value_ring.h"

class WatchWornScore {
 public:
  void push(float variance) { variances_.push(variance); }
  u8 value() const;  // 0 until there are enough windows

 private:
  ValueRing<float, 50> variances_;
};
