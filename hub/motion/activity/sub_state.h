// Grades the movement of wearers who are too young for the adult activities: `kind` is how vivid the movement is, and
// `reason` the criterion that has decided this.
#pragma once
#include "hub/motion/activity/features.h"
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/statistics.h"

struct MotionSubState {
  u8 kind = 0;  // 1: moderate, 2: vigorous, 3: hardly any movement
  u8 reason = 0;
};

// Statistics of the device's rotation within an epoch, from its attitude.
class RotationStatistics {
 public:
  void add(const QVRQuaternion& attitude, Vector3 rotation, Orientation orientation);
  void reset() { *this = {}; }

  // Angles in radians by which three directions turn between two samples: the horizontal part of the x axis, the x axis
  // itself, and "down".
  RunningVariance heading, pointing, tilting;
  RunningVariance rate;

 private:
  bool has_last_ = false;
  Vector3 last_down_, last_x_;
};

MotionSubState classify_motion_sub_state(u32 code, const VerticalMovementStats& movement,
                                         const RotationStatistics& turning);
