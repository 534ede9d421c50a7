#include "hub/motion/gesture/raise_machine.h"

#include "hub/motion/gesture/posture_capture.h"

namespace {
constexpr u32 kMinRaiseEvidence = 8;  // amount of evidence that a raise requires
}

RaiseStateMachine::DetectorActions RaiseStateMachine::run(bool in_session) {
  WristRaiseEvidence evidence(s_, m_, limits_);
  bool is_classified = false;
  if (s_.mean_magnitude >= 4 || s_.magnitude_variance >= 9) {
    m_.decrease_evidence();
  } else {
    if (m_.evidence == 0 && m_.state != GestureState::held && !PostureCapture(s_, m_, limits_).run())
      return {.resets_gesture = true, .resets_movement = true};
    const bool has_no_movement = s_.gravity.newest() == Vector3() && s_.rates.newest() == Vector3();
    if (s_.pitches.count() < 25 || has_no_movement) return {};
    const auto result = evidence.classify_movement();
    if (result == WristRaiseEvidence::kWait) return {};
    is_classified = result == WristRaiseEvidence::kClassified;
  }

  const GestureState before = m_.state;
  if (in_session && m_.candidate_since) {
    confirm_raise_during_workout();
  } else if (is_classified && m_.state != GestureState::raised && m_.evidence >= kMinRaiseEvidence) {
    if (in_session)
      m_.candidate_since = s_.gyroscope_time;
    else
      report_raise();
  }
  if (m_.state != before) return {};

  if (m_.state == GestureState::raised) update_hold(evidence);
  if (!is_lowered()) return {};
  m_.saved.lowered = s_.time;
  return {.resets_gesture = true, .resets_movement = s_.abs_x > 0.5f, .is_lowered = true};
}

void RaiseStateMachine::report_raise() {
  m_.snapshot(s_.time, s_.recent, false);
  m_.state = GestureState::raised;
}

// Confirms a raise during an activity session. In a session, the gyroscope must also show that the wrist has come to
// rest.
void RaiseStateMachine::confirm_raise_during_workout() {
  constexpr u64 kRest = 200'000;
  constexpr float kSlow = 17.188734f;  // in degrees a second
  if (m_.evidence == 0) m_.candidate_since = 0;
  if (!m_.candidate_since || s_.gyroscope_time - m_.candidate_since < kRest || !s_.turns.is_full()) return;

  const auto& turns = s_.turns.values();
  const bool is_calm = s_.mean_magnitude > 0.9f && s_.mean_magnitude < 1.25f && s_.magnitude_variance < 0.15f;
  const bool faces_up = s_.recent.z <= -0.6f || (m_.posture.is_roughly_level() && is_calm);
  const u32 newest = GravityHistory::kRecentSampleCount;
  if (turns.meanRange(turns.count() - newest, newest) <= kSlow && faces_up && s_.recent.x <= 0.4f &&
      m_.evidence >= kMinRaiseEvidence)
    report_raise();
  else
    m_.evidence = 0;  // not after report_raise(), since update_hold() would end the raise
  m_.candidate_since = 0;
}

void RaiseStateMachine::update_hold(const WristRaiseEvidence& evidence) {
  if (m_.evidence == 0) {
    m_.state = GestureState::abandoned;
  } else if (static_cast<float>(m_.evidence) > evidence_needed_to_stay_raised(evidence)) {
    m_.posture.raise_confirmed = m_.saved.raise_confirmed = s_.time;
    m_.state = GestureState::held;
  }
}

// Returns how much evidence is required for a held gesture. The less clear the raise is, the more evidence is needed.
float RaiseStateMachine::evidence_needed_to_stay_raised(const WristRaiseEvidence& evidence) const {
  const float needed = limits_.hold_window * 100;
  if (evidence.is_watch_steady() && m_.evidence > 10) return needed;
  if (m_.posture.kind == ArmPosture::kNotTilted && m_.posture.gravity.y < 0.2f) return 1.8f * needed;
  if (evidence.continues_unconfirmed_raise() || m_.posture.kind == ArmPosture::kHanging) return 1.6f * needed;
  const bool is_half = m_.partly_up && !s_.wrist_turned && s_.pitch <= limits_.raised_pitch;
  return is_half || (m_.face_up && s_.pitch < 25) ? 1.35f * needed : needed;
}

bool RaiseStateMachine::is_lowered() const {
  if (m_.state != GestureState::held && m_.state != GestureState::abandoned) return false;
  const bool is_hanging = m_.posture.kind == ArmPosture::kHanging && s_.pitch < -45;
  return (m_.evidence == 0 || is_hanging) && !is_still_raised();
}

bool RaiseStateMachine::is_still_raised() const {
  constexpr u64 kAtFirst = 1'000'000;
  const bool is_across = s_.recent.x > -0.6f && s_.recent.x < 0.7f,
             is_forced = m_.type == GestureType::forced;
  if (s_.mean_magnitude < 1.125f && s_.magnitude_variance < 0.1215f && !is_forced) {
    const float least = m_.face_up ? -30 : m_.posture.kind == ArmPosture::kRaisedForearm ? -50 : -45;
    return s_.pitch > least && is_across;
  }
  if (s_.time - m_.posture.raise_confirmed < kAtFirst) return true;
  if (is_forced) return raisePlausible(s_, m_, limits_);
  const float began = m_.posture.raise_pitch;
  const bool has_dropped = s_.pitch < -45 && began > -25 && began - s_.pitch > 100;
  return s_.recent.y < 0.7f && is_across && !has_dropped;
}
