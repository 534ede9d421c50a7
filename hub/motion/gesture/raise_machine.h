// Derives the gesture's state from the evidence for a raise: raised, held, or lowered.
#pragma once
#include "hub/motion/gesture/raise_evidence.h"

class RaiseStateMachine {
 public:
  RaiseStateMachine(const GestureSignals& signals, GestureDetectorState& memory, const GestureLimits& limits)
      : s_(signals), m_(memory), limits_(limits) {}

  struct DetectorActions {  // what the detector has to do after this sample
    bool resets_gesture = false, resets_movement = false, is_lowered = false;
  };
  DetectorActions run(bool in_session);

 private:
  void report_raise();
  void confirm_raise_during_workout();
  void update_hold(const WristRaiseEvidence& evidence);
  float evidence_needed_to_stay_raised(const WristRaiseEvidence& evidence) const;
  bool is_lowered() const;
  bool is_still_raised() const;

  const GestureSignals& s_;
  GestureDetectorState& m_;
  const GestureLimits& limits_;
};
