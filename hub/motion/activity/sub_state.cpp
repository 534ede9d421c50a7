#include "hub/motion/activity/sub_state.h"

#include "hub/motion/activity/activity_code.h"

namespace {
Vector3 horizontal_direction(Vector3 v) {
  const Vector3 level{v.x, v.y, 0};
  return level == Vector3() ? Vector3{1, 0, 0} : vec3Normalize(level);
}

float variance(const RunningVariance& seen) {
  return seen.n < 2 ? 0 : seen.m2 / static_cast<float>(seen.n - 1);
}

// Returns the probability that the movement is as strong as an exercise.
float vigorous_movement_probability(const VerticalMovementStats& v) {
  constexpr float kBias = 4.393354f, kLimit = 83;
  const struct {
    float weight, value, mean, deviation;
  } terms[] = {{10.193453f, v.vertical_deviation, 0.294572f, 0.479566f},
               {4.3427f, v.percentile90, 1.458048f, 1.362913f},
               {1.473892f, v.mean_level, 0.624713f, 0.568022f}};
  float z = kBias;
  for (const auto [weight, value, mean, deviation] : terms)
    z = std::clamp(z + weight * (value - mean) / deviation, -kLimit, kLimit);
  return 1 / (1 + std::exp(-z));
}
}  // namespace

void RotationStatistics::add(const QVRQuaternion& attitude, Vector3 rotation, Orientation orientation) {
  Vector3 down = quatDownAxis(attitude), x = vec3Normalize(quatRotate(attitude, {1, 0, 0}));
  if (orientation.crown == 0) {
    down.y = -down.y;
    rotation.x = -rotation.x;
  }
  if (orientation.wrist == orientation.crown) {
    down.x = -down.x;
    rotation.y = -rotation.y;
  }
  if (orientation.wrist == 1) rotation.z = -rotation.z;
  if (has_last_) {
    welfordUpdate(heading, angle_between(horizontal_direction(x), horizontal_direction(last_x_)));
    welfordUpdate(pointing, angle_between(last_x_, x));
    welfordUpdate(tilting, angle_between(last_down_, down));
    welfordUpdate(rate, vec3Norm(rotation));
  }
  has_last_ = true;
  last_down_ = down;
  last_x_ = x;
}

MotionSubState classify_motion_sub_state(u32 code, const VerticalMovementStats& v,
                                         const RotationStatistics& turning) {
  if (code == kCycling) return {2, 5};
  if (vigorous_movement_probability(v) <= 0.25f) return {3, 1};

  const float unsteadiness = std::sqrt(variance(turning.pointing)) / std::fmax(turning.pointing.mean, 1e-5f);
  if (unsteadiness < 0.6f && turning.rate.mean < 6) return {static_cast<u8>(v.mean_level >= 1 ? 2 : 1), 2};

  const float score = -0.112009f - 0.61653f * v.vertical_deviation + 0.19719f * v.percentile90 +
                      0.194705f * v.mean_level + 5.59686f * turning.heading.mean -
                      15.174289f * variance(turning.heading) + 16.829147f * turning.tilting.mean -
                      405.92224f * variance(turning.tilting);
  return {static_cast<u8>(score >= 0.45f ? 2 : 1), 3};
}
