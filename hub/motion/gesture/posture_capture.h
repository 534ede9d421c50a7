// Records the arm's posture before a raise. The recording ends as soon as there is evidence for a raise.
#pragma once
#include "hub/motion/gesture/signals.h"

class PostureCapture {
 public:
  PostureCapture(const GestureSignals& signals, GestureDetectorState& memory, const GestureLimits& limits)
      : s_(signals), m_(memory), limits_(limits) {}

  bool run();  // returns false if the watch is upside down, in which case all evidence is invalid

 private:
  bool capture_posture_after_raise();
  void correct_arm_lowering_time(u64& since_lowering);
  bool is_arm_still_enough() const;
  bool is_natural_posture() const;
  void capture_posture(Vector3 gravity);
  ArmPosture::Class classify(Vector3 gravity) const;
  bool is_partly_raised() const;
  float threshold() const;

  const GestureSignals& s_;
  GestureDetectorState& m_;
  const GestureLimits& limits_;
};
