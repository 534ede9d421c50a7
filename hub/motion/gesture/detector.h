// Detects that the wearer raises the wrist to look at the watch, holds it there, and lowers it again.
#pragma once
#include "hub/motion/gesture/burst_machine.h"
#include "hub/motion/gesture/raise_machine.h"
#include "hub/motion/gesture/turn_machine.h"

class QVRGestureDetector {
 public:
  // The wearer's activity, as detected by the activity algorithms.
  struct Activity {
    u32 code = 0;
    bool is_known = false;
  };

  void setMode(u8 mode);  // must be called before all other functions
  void resetGesture();
  void resetRaiseBookkeeping();  // discards the recorded movement of the arm

  // These functions take samples in g and in degrees a second, and times in microseconds. add() returns whether the
  // state has changed.
  bool add(Vector3 acceleration, u64 time);
  void add_rotation(Vector3 rate, u64 time) { signals_.add_rotation(rate, time, mode()); }

  bool raisePlausible() const { return ::raisePlausible(signals_, memory_, *limits_); }
  void force();  // must be called when the host has detected that the wrist is up

  u8 selected_mode() const { return mode_; }
  GestureState state() const { return memory_.state; }
  bool is_arm_up() const { return memory_.is_arm_up(); }
  GestureType type() const { return memory_.type; }
  u32 evidence() const { return memory_.evidence; }
  u64 levelSince() const { return memory_.level_since; }
  u64 time() const { return signals_.time; }
  bool is_session_active() const { return in_session_; }
  void set_in_workout_with_wrist_turns(bool active);

  Activity activity;
  MotionBurstStateMachine bursts;

 private:
  GestureMode mode() const { return mode_ > kMotionBursts ? kMotionBursts : static_cast<GestureMode>(mode_); }
  bool update_mode_for_activity();
  void run_state_machine();
  GestureType type_of_raise() const;

  u8 mode_ = kWristRaises;
  const GestureLimits* limits_ = kGestureLimits;
  GestureSignals signals_;
  GestureDetectorState memory_;
  bool in_session_ = false;
  u32 active_seconds_ = 0;  // seconds of vigorous movement, in which gravity is hard to measure
  u64 activity_evaluated_ = 0;
};
