// Detects a raise with the gyroscope while the wearer is too active to measure gravity: first the forearm turns, then
// the face of the watch points up. Each object processes a single sample; the state is kept in GestureDetectorState.
#pragma once
#include "hub/motion/gesture/signals.h"

class WristTurnStateMachine {
 public:
  WristTurnStateMachine(const GestureSignals& signals, GestureDetectorState& memory,
                        const GestureLimits& limits)
      : s_(signals),
        m_(memory),
        limits_(limits),
        now_(signals.gyroscope_time),
        turned_(signals.turns.sum()) {}

  // Processes the sample, which can start or confirm a raise. Returns whether the wrist was lowered after a raise.
  bool run();

 private:
  void update_turn();
  bool has_stopped(float fastest) const;
  void update_evidence();
  bool is_facing_up() const;
  void update_state();
  bool is_lowered();
  void record_turn_back(float fallen_angle);

  const GestureSignals& s_;
  GestureDetectorState& m_;  // `m_.saved` contains the largest recent angle of rotation and its time
  const GestureLimits& limits_;
  const u64 now_;       // time of the gyroscope's sample
  const float turned_;  // rotation within the last half second, in degrees
};
