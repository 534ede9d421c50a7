// Detects any motion after the wearer has been still for some seconds.
#pragma once
#include "hub/motion/gesture/signals.h"

class MotionBurstStateMachine {
 public:
  // Evaluates the signals. `is_known` is false if the activity algorithms have no result yet.
  void run(const GestureSignals& signals, GestureDetectorState& memory, bool is_known, bool is_still);
  // Must be called when the mode kMotionBursts is selected. Only a rest that follows counts.
  void restart() {
    seconds_ = 0;
    has_rested_ = false;
  }

  float threshold = 0.0009f;  // least variance of gravity along any axis that counts as motion, in g squared

 private:
  u32 seconds_ = 0;  // number of seconds in which the wearer was still, minus the seconds with movement
  bool has_rested_ = false;
  u64 evaluated_ = 0;
};
