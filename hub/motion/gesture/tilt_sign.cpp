#include "hub/motion/gesture/tilt_sign.h"

namespace {
float total(Vector3 v) { return v.x + v.y + v.z; }
float max_component(Vector3 v) { return std::max({v.x, v.y, v.z}); }
}  // namespace

TiltDirection::TiltDirection(const GestureSignals& signals, const GestureLimits& limits,
                             const GestureDetectorState& memory, float tilt, Vector3 recent_before)
    : s_(signals),
      limits_(limits),
      memory_(memory),
      posture_(memory.posture),
      kind_(memory.posture.kind),
      tilt_(tilt),
      pitch_(signals.mean_pitch()),
      before_(recent_before),
      recent_(signals.recent),
      variance_(signals.recent_variance),
      g_(signals.gravity.newest()),
      x_(std::fabs(signals.recent.x)),
      mean_tilt_(tilt) {
  const auto& tilts = signals.tilts_.values();
  for (u32 i = 0; i < tilts.count(); ++i) mean_tilt_ += std::fabs(tilts.at(i));
  mean_tilt_ /= static_cast<float>(tilts.count() + 1);
}

float TiltDirection::get_sign() const {
  const float otherwise = g_.y > 0 ? -1 : 1;
  if (const Sign sign = sign_if_arm_hanging()) return *sign;
  if (s_.magnitude_variance >= 9) return otherwise;
  for (const auto rule : {&TiltDirection::sign_if_still_and_flat, &TiltDirection::sign_if_arm_rising,
                          &TiltDirection::sign_if_forearm_was_vertical, &TiltDirection::sign_if_arm_lowered,
                          &TiltDirection::sign_if_forearm_vertical, &TiltDirection::sign_if_lean_is_small})
    if (const Sign sign = (this->*rule)()) return *sign;
  return otherwise;
}

TiltDirection::Sign TiltDirection::sign_if_arm_hanging() const {
  const bool is_hanging = kind_ == ArmPosture::kHanging;
  if (!is_hanging && kind_ != ArmPosture::kRaisedForearm) return {};
  if (pitch_ >= -50 || tilt_ <= (is_hanging ? 45 : 60)) return {};
  if (x_ > 0.7f) return -1.f;
  const bool leaves = recent_.x >= -0.6f && recent_.y <= -0.5f && s_.y_drop >= 0.5f;
  if (is_hanging && is_arm_hanging(recent_, tilt_) && !leaves) return -1.f;
  return {};
}

TiltDirection::Sign TiltDirection::sign_if_still_and_flat() const {
  const bool is_flat = kind_ == ArmPosture::kHanging && variance_.x + variance_.y < 0.025f && x_ < 0.275f &&
                       g_.y < 0.15f && tilt_ < 25;
  return is_flat ? Sign(1.f) : Sign();
}

TiltDirection::Sign TiltDirection::sign_if_arm_rising() const {
  const Vector3 start = posture_.gravity;
  const bool stood =
      kind_ == ArmPosture::kRaisedForearm || (kind_ != ArmPosture::kUnknown && std::fabs(start.x) > 0.6f);
  if (!posture_.is_valid() || !stood || start.y <= -0.05f || x_ >= limits_.x_upper) return {};
  if (g_.y <= -0.15f || g_.y >= limits_.y_limit || (std::fabs(pitch_) + tilt_) / 2 >= 45) return {};

  const bool leans_little = recent_.y < 0.275f;
  if (memory_.evidence >= 2 && s_.pitch_change > 0 && leans_little) return 1.f;
  if (memory_.state == GestureState::held && total(variance_) < 0.05f) return 1.f;
  if (s_.pitch_change <= -10 || !leans_little) return {};
  const bool has_turned = variance_.x + variance_.y < 0.025f && std::fabs(start.x - recent_.x) > 0.35f &&
                          start.z - recent_.z > 0.5f;
  return x_ < 0.275f || has_turned ? Sign(1.f) : Sign();
}

TiltDirection::Sign TiltDirection::sign_if_forearm_was_vertical() const {
  if (std::fabs(s_.long_mean.y) >= 0.4f && std::fabs(s_.long_mean.z) >= 0.4f) return {};
  const bool does_now = variance_.x < 0.025f && x_ > 0.8f;
  const bool did = s_.long_variance.x < 0.05f && std::fabs(s_.long_mean.x) > 0.7f && x_ > 0.7f;
  return does_now || did ? Sign(-1.f) : Sign();
}

TiltDirection::Sign TiltDirection::sign_if_arm_lowered() const {
  constexpr u64 kMaxPostureAge = 1'200'000, kAtFirst = 300'000;
  if (!is_arm_hanging(recent_, mean_tilt_)) return {};
  const ArmPosture& saved = memory_.saved;
  if (saved.lowered && s_.time - saved.lowered < kMaxPostureAge && saved.kind == ArmPosture::kHanging)
    return -1.f;

  const bool is_raising = memory_.evidence > 0 && s_.time - posture_.raise_began > kAtFirst;
  const bool is_quiet = s_.long_variance.x < 0.05f && total(variance_) < 0.05f;
  if ((is_raising || kind_ == ArmPosture::kHanging) && is_quiet && is_arm_hanging(s_.long_mean, mean_tilt_))
    return -1.f;
  return {};
}

bool TiltDirection::has_turned_vertical() const {
  const Vector3 mean = s_.long_mean, variance = s_.long_variance;
  const bool turns_in_x =
      total(variance) < 0.05f || variance.x > std::max((variance.y + variance.z) / 2, 0.025f);
  const bool is_upright = std::fabs(mean.z) < 0.3f || std::fabs(mean.x) - std::fabs(mean.z) > 0.4f;
  return kind_ != ArmPosture::kUnknown && turns_in_x && is_upright;
}

TiltDirection::Sign TiltDirection::sign_if_forearm_vertical() const {
  const bool is_hanging = kind_ == ArmPosture::kHanging;
  const float least = std::max(is_hanging ? 0.6f : 0.7f, (std::fabs(recent_.y) + std::fabs(recent_.z)) / 2);
  if (mean_tilt_ >= 170 || x_ <= least) return {};
  if (!is_hanging && kind_ != ArmPosture::kRaisedForearm && !has_turned_vertical()) return {};
  if (x_ > 0.7f && (std::fabs(recent_.y) < 0.275f || mean_tilt_ > 60)) return -1.f;
  if (is_hanging && max_component(variance_) < 0.05f && recent_.y < 0.05f && mean_tilt_ > 45) return -1.f;
  return {};
}

TiltDirection::Sign TiltDirection::sign_if_lean_is_small() const {
  constexpr u32 kLately = 12;
  const float little = s_.y_drop > 0.8f && std::fabs(before_.x) < 0.275f ? 0.275f : 0.1f;
  const u32 n = s_.gravity.count();
  if (before_.z >= -0.4f || n < GravityHistory::kRecentSampleCount || std::fabs(g_.y) >= little) return {};

  const bool has_fallen = recent_.y <= little && s_.y_drop > 0.5f;
  if (memory_.evidence >= 2 && s_.pitch_change > 0) return 1.f;
  if (has_fallen && x_ < 0.275f) return 1.f;
  const float lean = s_.gravity.sum(n - kLately, n).y;
  if (std::fabs(lean) >= 1.2f) return lean > 0 ? -1.f : 1.f;
  if (!memory_.face_up && tilt_ < 15 && has_fallen) return 1.f;
  return s_.pitches.count() && s_.pitches.newest() < 0 ? -1.f : 1.f;
}
