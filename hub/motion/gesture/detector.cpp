#include "hub/motion/gesture/detector.h"

#include "common/durations.h"

namespace {
constexpr u32 kVigorousActivityFlag = 0x40, kStillActivityMask = 3;  // bits of the activity code
}

// A wrist that is up stays up when kWristRaises follows kWristRaisesByGyroscope, so that lowering it is detected in the
// new mode.
void QVRGestureDetector::setMode(u8 mode) {
  const bool stays_up = mode_ == kWristRaisesByGyroscope && mode == kWristRaises && memory_.is_arm_up();
  const GestureType type = memory_.type;
  resetGesture();
  if (stays_up) {
    memory_.state = GestureState::held;
    memory_.type = type;
  }
  mode_ = mode;
  if (mode > kMotionBursts) return;
  if (mode < std::size(kGestureLimits)) limits_ = &kGestureLimits[mode];
  signals_.configure(static_cast<GestureMode>(mode));
  if (mode == kWristRaisesByGyroscope) resetRaiseBookkeeping();
  if (mode == kMotionBursts) bursts.restart();
}

void QVRGestureDetector::resetGesture() {
  if (memory_.state == GestureState::none) return;
  const ArmPosture saved = mode_ == kWristRaisesByGyroscope ? ArmPosture() : memory_.saved;
  memory_ = {};
  memory_.saved = saved;
  active_seconds_ = 0;
  activity_evaluated_ = 0;
}

void QVRGestureDetector::resetRaiseBookkeeping() {
  signals_.restart();
  if (mode_ == kWristRaisesByGyroscope || in_session_) signals_.restart_gyroscope();
}

void QVRGestureDetector::set_in_workout_with_wrist_turns(bool active) {
  in_session_ = active;
  if (!active) return;
  if (mode_ != kWristRaises) setMode(kWristRaises);
  signals_.restart_gyroscope();
}

bool QVRGestureDetector::add(Vector3 acceleration, u64 time) {
  const GestureState before = memory_.state;
  signals_.add(acceleration, time, mode(), *limits_, memory_);
  if (!update_mode_for_activity()) {
    signals_.update_features(mode(), memory_);
    run_state_machine();
  }
  if (memory_.state == before) return false;
  memory_.type = memory_.is_arm_up() ? type_of_raise() : GestureType::none;
  return true;
}

// Changes the mode according to the activity: during a run, the gyroscope detects raises more reliably. Returns whether
// the mode has changed. The mode stays while a runner who has stopped raises the wrist: the other mode would not detect
// this raise, because it needs the posture before it.
bool QVRGestureDetector::update_mode_for_activity() {
  constexpr u32 kLongEnough = 3;
  const bool is_vigorous = activity.code & kVigorousActivityFlag;
  const bool has_run = mode_ == kWristRaisesByGyroscope && !is_vigorous;
  if (in_session_ ? mode_ != kWristRaises : has_run && !signals_.is_forearm_turning()) {
    setMode(kWristRaises);
    return true;
  }
  if (mode_ != kWristRaises || in_session_ || memory_.is_arm_up()) return false;
  if (!is_vigorous) {
    active_seconds_ = 0;
    activity_evaluated_ = 0;
    return false;
  }
  if (signals_.time - activity_evaluated_ < kSecond) return false;
  activity_evaluated_ = signals_.time;
  const float mean = signals_.mean_magnitude;
  if (mean > 1.625f || (mean > 1.3f && signals_.magnitude_variance > 0.55f) || signals_.long_mean.x < 0.35f)
    ++active_seconds_;
  else
    active_seconds_ -= active_seconds_ > 0;
  if (active_seconds_ <= kLongEnough || !activity.is_known) return false;
  setMode(kWristRaisesByGyroscope);
  return true;
}

void QVRGestureDetector::run_state_machine() {
  if (mode() == kMotionBursts) {
    bursts.run(signals_, memory_, activity.is_known, activity.code & kStillActivityMask);
    return;
  }
  if (mode() == kWristRaisesByGyroscope) {
    if (!WristTurnStateMachine(signals_, memory_, *limits_).run()) return;
    resetGesture();
    memory_.state = GestureState::lowered;
    return;
  }

  const auto changes = RaiseStateMachine(signals_, memory_, *limits_).run(in_session_);
  if (!changes.resets_gesture) return;
  if (changes.resets_movement) resetRaiseBookkeeping();
  resetGesture();
  if (changes.is_lowered) memory_.state = GestureState::lowered;
}

void QVRGestureDetector::force() {
  if (mode_ == kMotionBursts || memory_.state == GestureState::held || !raisePlausible()) return;
  memory_.evidence = 0;
  memory_.posture.raise_began = memory_.posture.raise_confirmed = signals_.time;
  memory_.saved.raise_confirmed = signals_.time;
  memory_.state = GestureState::held;
  memory_.type = GestureType::forced;
}

GestureType QVRGestureDetector::type_of_raise() const {
  if (mode_ == kWristRaisesByGyroscope) return GestureType::wrist_raise_by_gyroscope;
  if (in_session_) return GestureType::wrist_raise_during_workout;
  if (mode_ >= kMotionBursts) return mode_ == kMotionBursts ? GestureType::motion_burst : GestureType::none;
  const float pitch = signals_.pitch, rise = pitch - memory_.posture.raise_pitch;
  if (pitch < 30 && (memory_.face_up || rise < 45)) return GestureType::small_raise;
  if (rise <= 70) return GestureType::medium_raise;
  const bool is_upright =
      memory_.posture.kind == ArmPosture::kRaisedForearm || memory_.posture.kind == ArmPosture::kHanging;
  return is_upright || signals_.wrist_turned || rise > 140 ? GestureType::large_wrist_raise
                                                           : GestureType::medium_raise;
}
