// Tells a raise from the gyroscope, while the wearer is so active that gravity tells little: the forearm turns, and then
// the face looks up. An object lives for one sample.
#pragma once
#include "hub/motion/gesture/signals.h"

class TurnMachine {
 public:
  TurnMachine(const GestureSignals& signals, GestureMemory& memory, const GestureLimits& limits)
      : s_(signals),
        m_(memory),
        limits_(limits),
        now_(signals.gyroscope_time),
        turned_(signals.turns.sum()) {}

  bool run();  // true: the wrist has been lowered

 private:
  void track();
  bool has_stopped(float fastest) const;
  void weigh();
  bool looks_up() const;
  void change_state();
  bool is_lowered();
  void note_turn_back(float fallen);

  const GestureSignals& s_;
  GestureMemory& m_;  // its saved posture has the highest angle lately, and when it was
  const GestureLimits& limits_;
  const u64 now_;       // the gyroscope's time
  const float turned_;  // in the last half second, in degrees
};
