// Determines to which side the watch's face leans. This is ambiguous from gravity alone, so the previous movement
// decides.
#pragma once
#include <optional>

#include "hub/motion/gesture/signals.h"

class TiltDirection {
 public:
  // `signals` must already contain the newest gravity. Its pitch still belongs to the previous sample, because the new
  // pitch depends on the sign.
  TiltDirection(const GestureSignals& signals, const GestureLimits& limits,
                const GestureDetectorState& memory, float tilt, Vector3 recent_before);
  float get_sign() const;  // returns 1 or -1

 private:
  using Sign = std::optional<float>;

  Sign sign_if_arm_hanging() const;
  Sign sign_if_still_and_flat() const;
  Sign sign_if_arm_rising() const;
  Sign sign_if_forearm_was_vertical() const;
  Sign sign_if_arm_lowered() const;
  Sign sign_if_forearm_vertical() const;
  Sign sign_if_lean_is_small() const;
  bool has_turned_vertical() const;
  bool is_arm_hanging(Vector3 v, float tilt) const { return posture_.is_hanging(v, tilt); }

  const GestureSignals& s_;
  const GestureLimits& limits_;
  const GestureDetectorState& memory_;
  const ArmPosture& posture_;
  const ArmPosture::Class kind_;
  const float tilt_, pitch_;  // tilt of the new sample; smoothed pitch up to the previous sample
  const Vector3 before_;      // `GestureSignals::recent` at the previous sample
  const Vector3 recent_, variance_, g_;
  const float x_;    // how far the forearm points up or down
  float mean_tilt_;  // mean tilt of the last samples
};
