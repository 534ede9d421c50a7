// Suppresses small turns back and forth: after a change of direction, steps only count once they exceed the width of
// the dead band. At rest, the steps so far are gradually forgotten.
#pragma once
#include "common/types.h"

class MervaDeadBand {
 public:
  struct Limits {
    s16 steps;
    u64 decay;  // in microseconds
  };
  s16 filter_step(s16 step, bool is_turning, u64 now, const Limits& limits);  // returns the steps that count
  void reset() {
    residual_ = 0;
    idle_ = 0;
  }

 private:
  s64 residual_ = 0;
  u64 idle_ = 0, last_check_ = 0;  // `idle_`: time at rest. Both in microseconds
};
