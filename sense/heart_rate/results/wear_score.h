// How surely the watch is worn, from how much the wrist moved in the last 50 windows: a wrist is never as still as a table.
#pragma once
#include "common/value_ring.h"

class WearScore {
 public:
  void push(float variance) { variances_.push(variance); }
  u8 value() const;  // 0 until there are enough of them

 private:
  ValueRing<float, 50> variances_;
};
