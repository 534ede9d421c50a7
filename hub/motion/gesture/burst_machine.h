// Tells any motion of somebody who has been still for some seconds.
#pragma once
#include "hub/motion/gesture/signals.h"

class BurstMachine {
 public:
  // The wearer is still or not, if it is known.
  void run(const GestureSignals& signals, GestureMemory& memory, bool is_known, bool is_still);

  float threshold = 0.0009f;  // the variance of gravity, in g squared

 private:
  u32 seconds_ = 0;  // in which he was still, less the others
  bool has_rested_ = false;
  u64 evaluated_ = 0;
};
