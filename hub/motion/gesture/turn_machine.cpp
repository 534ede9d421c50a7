#include "hub/motion/gesture/turn_machine.h"

namespace {
constexpr float kSamplesPerSecond = 100,
                kQuickRotationRate = 143.23946f;  // `kQuickRotationRate` is in degrees a second
}

bool WristTurnStateMachine::run() {
  if (!s_.turns.is_full() || !now_) return false;
  if (m_.state == GestureState::held) return is_lowered();
  if (m_.state != GestureState::raised) update_turn();
  update_evidence();
  update_state();
  return false;
}

void WristTurnStateMachine::update_turn() {
  constexpr u64 kForgotten = 3'000'000;
  const float fastest = s_.turns.values().maxFrom(0) * kSamplesPerSecond;
  if (fastest <= kQuickRotationRate || turned_ <= 30) return;
  ArmPosture& peak = m_.saved;
  if (turned_ > peak.angle || (peak.raise_began && now_ - peak.raise_began > kForgotten)) {
    peak.angle = turned_;
    peak.raise_began = now_;
  }
  if (turned_ <= 40 || !has_stopped(fastest) || (s_.mean_magnitude <= 2 && s_.abs_x >= 0.7f)) return;
  if (m_.evidence == 0)
    m_.evidence = 1;
  else if (turned_ <= m_.posture.angle)
    return;
  m_.posture.angle = turned_;
  m_.posture.raise_began = now_;
}

bool WristTurnStateMachine::has_stopped(float fastest) const {
  const float x = std::fabs(s_.rotation.x), y = std::fabs(s_.rotation.y);
  const bool was_wide = turned_ > 65 || fastest > 300.80286f;
  const float floor = was_wide ? 114.59156f : 57.29578f;
  const bool goes_on = was_wide ? x + y >= kQuickRotationRate : y >= 57.29578f;
  return x < std::max(floor, 0.1f * fastest) && !goes_on;
}

bool WristTurnStateMachine::is_facing_up() const {
  const bool leans = s_.recent.y < -0.05f || m_.posture.angle > 65;
  const float least = s_.abs_x < 0.275f && leans ? -25 : 5;
  return s_.abs_x < 0.5f && s_.pitch > least && (s_.abs_x < 0.35f || s_.recent.y < -0.35f);
}

void WristTurnStateMachine::update_evidence() {
  ArmPosture& posture = m_.posture;
  if (m_.evidence == 0) {
    const u64 peak = m_.saved.raise_began;
    if (s_.pitch <= 45 || s_.abs_x >= 0.275f || s_.recent.y >= -0.4f || !peak || now_ - peak >= 275'000)
      return;
    m_.evidence = 1;
    posture.raise_began = now_;
    posture.angle = m_.saved.angle;
    return;
  }

  const u64 since = now_ - posture.raise_began;
  const float spread = s_.long_variance.x;
  const bool is_shaken = spread > 1.3f && s_.mean_magnitude > 2 && s_.abs_x < 0.8f;
  const bool is_new = since < 250'000 && s_.recent.y < 0.275f && posture.angle > 90 && spread < 2.6f;
  if ((is_new && (is_shaken || (s_.abs_x < 0.35f && s_.pitch > -10))) || is_facing_up())
    ++m_.evidence;
  else if (since > 550'000 && (s_.pitch < -50 || s_.abs_x > 1.6f || s_.recent.y > 1.6f))
    m_.decrease_evidence();
}

void WristTurnStateMachine::update_state() {
  constexpr u32 kMinRaiseEvidence = 9, kHeld = 16;
  if (m_.state != GestureState::raised) {
    if (m_.evidence >= kMinRaiseEvidence) m_.state = GestureState::raised;
  } else if (m_.evidence == 0) {
    m_.state = GestureState::abandoned;
  } else if (m_.evidence >= kHeld) {
    m_.state = GestureState::held;
    m_.posture.raise_confirmed = now_;
    m_.posture.start_recent = s_.recent;
    m_.posture.raise_pitch = s_.pitch;
  }
}

bool WristTurnStateMachine::is_lowered() {
  const float fallen_angle = m_.posture.raise_pitch - s_.pitch;
  const u64 least = fallen_angle <= limits_.rise_needed ? 2'500'000 : 1'500'000;
  const bool is_calm = s_.mean_magnitude < 1.25f && s_.magnitude_variance < 0.15f;
  if (now_ - m_.posture.raise_confirmed > least && is_calm && s_.abs_x > 0.8f &&
      (s_.pitch < -45 || s_.recent.y > 0.7f))
    return true;

  record_turn_back(fallen_angle);
  return m_.saved.lowered && now_ - m_.saved.lowered <= 500'000 && s_.recent.y > 0.275f &&
         (s_.pitch < -35 || s_.abs_x > 0.8f);
}

void WristTurnStateMachine::record_turn_back(float fallen_angle) {
  const float fastest = s_.turns.values().minFrom(0) * kSamplesPerSecond;
  const float share = fallen_angle > limits_.rise_needed ? 0.7f : 0.75f;
  float& angle = m_.saved.angle;
  if (fastest >= -kQuickRotationRate || turned_ >= -share * m_.posture.angle ||
      !(angle > 0 || turned_ < angle))
    return;
  angle = turned_;
  m_.saved.lowered = now_;
}
