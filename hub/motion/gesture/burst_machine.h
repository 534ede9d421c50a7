// Tells any motion, once somebody has been moving for some seconds.
#pragma once
#include "hub/motion/gesture/signals.h"

class BurstMachine {
 public:
  // The wearer moves or not, if it is known.
  void run(const GestureSignals& signals, GestureMemory& memory, bool is_known, bool moves);

  float threshold = 0.0009f;  // the variance of gravity, in g squared

 private:
  u32 seconds_ = 0;  // of movement, less those without
  bool is_moving_ = false;
  u64 evaluated_ = 0;
};
