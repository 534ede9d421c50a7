// Holds back small turns to and fro: after a change of direction, steps count once there are more of them than the band is
// wide. At rest, it forgets one at a time.
#pragma once
#include "common/types.h"

class MervaDeadBand {
 public:
  struct Limits {
    s16 steps;
    u64 decay;  // microseconds
  };
  s16 pass(s16 step, bool is_turning, u64 now, const Limits& limits);  // what counts
  void hold() {
    residual_ = 0;
    idle_ = 0;
  }

 private:
  s64 residual_ = 0;
  u64 idle_ = 0, last_check_ = 0;  // microseconds
};
