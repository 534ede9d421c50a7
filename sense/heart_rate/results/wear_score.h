// The probability that the watch is worn, from the wrist's movement in the latest 50 windows: a wrist is never as still
// as a table.
#pragma once
#include "common/value_ring.h"

class WearScore {
 public:
  void push(float variance) { variances_.push(variance); }
  u8 value() const;  // 0 until there are enough windows

 private:
  ValueRing<float, 50> variances_;
};
