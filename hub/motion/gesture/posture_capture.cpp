#include "hub/motion/gesture/posture_capture.h"

namespace {
constexpr u64 kSampleInterval = 10'000;  // in microseconds
constexpr u64 kMaxPostureAge = 1'200'000;
}  // namespace

bool PostureCapture::run() {
  m_.posture.pitch = s_.initial_pitch();
  if (m_.posture.pitch < -60) m_.face_up = false;
  if (m_.posture.pitch > 90) return false;
  if (capture_posture_after_raise()) return true;
  if (is_arm_still_enough())
    capture_posture(s_.gravity.first().mean());
  else
    m_.posture.rise_threshold = limits_.rise_needed;
  return true;
}

bool PostureCapture::is_natural_posture() const {
  return s_.abs_x <= limits_.x_limit && s_.pitch > -10 && s_.pitch < 60;
}

bool PostureCapture::is_arm_still_enough() const {
  const Vector3 variance = s_.long_variance;
  return s_.magnitude_variance < 0.6f && variance.x < 0.2f &&
         (variance.z < 0.25f || (variance.x <= 0.05f && is_natural_posture()));
}

// Captures the posture if the wearer looks at the watch again immediately after lowering the arm. In this case, the arm
// was at its lowest position only for a moment. Returns false in all other cases.
bool PostureCapture::capture_posture_after_raise() {
  const Vector3 variance = s_.long_variance;
  if (!s_.gravity.is_full() || s_.recent.x <= -0.35f || s_.recent.x > 0.5f) return false;
  if (variance.x >= 0.05f || (variance.y + variance.z) / 2 <= variance.x + 0.05f) return false;

  u64 since_lowering = s_.time - m_.saved.lowered;
  const bool was_lowered = m_.saved.lowered && since_lowering < kMaxPostureAge;
  const float lowest = s_.pitches.values().minFrom(0);
  const bool was_low = lowest < -45 && (m_.face_up || m_.posture.pitch > std::min(s_.pitch - 20, -25.f));
  const bool is_dated = was_lowered && m_.saved.raise_confirmed == m_.saved.lowered;
  if (lowest < s_.pitch - 5 && (was_lowered || was_low) && !is_dated)
    correct_arm_lowering_time(since_lowering);
  if (!was_lowered || since_lowering <= 200'000 || s_.pitch_change <= 25) return false;

  const u32 samples = static_cast<u32>(since_lowering / kSampleInterval), n = s_.gravity.count();
  const u32 stored = s_.pitches.count();
  m_.posture.pitch =
      samples > stored
          ? s_.pitches.values().meanRange(0, std::min(stored, 20u))
          : (s_.pitches.values().meanRange(stored - samples, std::min(samples, 10u)) + lowest) / 2;
  const u32 from = n > samples + 10 ? n - samples - 10 : 0;
  capture_posture(s_.gravity.mean(from, std::min(from + 20, n)));
  return true;
}

// Corrects the time at which the arm was lowered: the arm was lowest when the device's y axis pointed down most, that
// is when gravity's y component was largest.
void PostureCapture::correct_arm_lowering_time(u64& since_lowering) {
  constexpr u32 kFrom = 40, kAround = 20, kBefore = 10;
  const u32 n = s_.gravity.count(), peak = s_.gravity.argMax(1, kFrom);
  if (s_.gravity.at(peak).y <= 0.275f || peak + kAround >= n) return;
  if (s_.gravity.argMax(2, peak - kAround, peak + kAround) + kBefore < peak) return;
  since_lowering = (n - peak + 1) * kSampleInterval;
  m_.saved.raise_confirmed = m_.saved.lowered = s_.time - since_lowering;
}

void PostureCapture::capture_posture(Vector3 gravity) {
  const auto [x, y, z] = gravity;
  const float across = std::fabs(x);
  m_.posture.gravity = gravity;
  m_.posture.kind = ArmPosture::kUnknown;
  m_.partly_up = false;
  if (across <= 0.275f && z <= -0.8f)
    m_.face_up = y <= 0.275f || (m_.face_up && y <= 0.4f && m_.posture.pitch > -25);
  else
    m_.face_up = m_.face_up && across <= limits_.x_limit && y <= 0.6f && z <= 0.05f;

  m_.posture.kind = classify(gravity);
  if (m_.posture.kind != ArmPosture::kRaisedForearm && m_.posture.kind != ArmPosture::kHanging)
    m_.partly_up = is_partly_raised();
  m_.posture.rise_threshold = threshold();
}

ArmPosture::Class PostureCapture::classify(Vector3 gravity) const {
  const float across = std::fabs(gravity.x);
  if (m_.posture.is_hanging(gravity, s_.tilt_of(gravity))) return ArmPosture::kHanging;
  if (across >= 0.7f) return ArmPosture::kRaisedForearm;
  if (across > 0.5f) return ArmPosture::kTilted;
  return across > 0.35f ? ArmPosture::kSlightlyTilted : ArmPosture::kNotTilted;
}

bool PostureCapture::is_partly_raised() const {
  if (!m_.face_up) return is_natural_posture();
  return s_.abs_x <= 0.275f && (s_.pitch > limits_.raised_pitch || s_.pitch - m_.posture.pitch > 20);
}

float PostureCapture::threshold() const {
  const bool is_quiet =
      s_.magnitude_variance < 0.05f || (s_.long_variance.z < 0.1f && std::fabs(s_.pitch_change) < 10);
  const float up = m_.partly_up ? 10 : 0;
  switch (m_.posture.kind) {
    case ArmPosture::kHanging: return limits_.rise_needed;
    case ArmPosture::kRaisedForearm: return limits_.rise_needed - 5;
    case ArmPosture::kTilted: return limits_.rise_needed - up - (is_quiet ? 5 : 0);
    default: break;
  }
  const bool has_turned = m_.partly_up && (is_quiet || m_.recent_peak) && m_.posture.gravity.y > -0.275f;
  return limits_.rise_needed_low - (has_turned || s_.wrist_turned ? 10 : 0) - (is_quiet ? up : 0);
}
