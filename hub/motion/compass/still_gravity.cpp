/*
 * Averages filtered acceleration over a window and accepts the mean as gravity if its length is
 * close to 1 and the variance is small.
 */
#include "hub/motion/compass/still_gravity.h"

void GravityAtRest::update(Vector3 acceleration, u64 time) {
  constexpr u64 kHolds = 80'000'000;
  constexpr float kOff = 0.06f, kStill = 0.000225f, kPerfectlyStill = 1e-6f;
  // The direction expires 80 seconds after the last still moment, even if the device keeps moving.
  if (time - time_ > kHolds) direction_ = {};
  window_.push(filter_.update(acceleration));
  if (!window_.is_full()) return;
  const Vector3 mean = window_.mean();
  const float norm = vec3Norm(mean), shaking = maxAbsComponent(window_.variance());
  const bool is_gravity = std::fabs(norm - 1) < kOff;
  is_perfectly_still_ = is_gravity && shaking < kPerfectlyStill;
  if (!is_gravity || shaking >= kStill) return;
  direction_ = mean / norm;
  time_ = time;
}
