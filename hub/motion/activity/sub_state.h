// How somebody moves who is not old enough for the adult's activities: how vividly, and what gave it away.
#pragma once
#include "hub/motion/activity/features.h"
#include "hub/motion/maths/quaternion.h"
#include "hub/motion/maths/statistics.h"

struct MotionSubState {
  u8 kind = 0, reason = 0;
};

// How the device turns, from the attitude. Collected over an epoch.
class TurningStatistics {
 public:
  void add(const QVRQuaternion& attitude, Vector3 rotation, Orientation worn);
  void reset() { *this = {}; }

  Welford heading, pointing,
      tilting;  // between neighbours, in radians: of the x axis, level and in space; of "down"
  Welford rate;

 private:
  bool has_last_ = false;
  Vector3 last_down_, last_x_;
};

MotionSubState decide_sub_state(u32 code, const VerticalStats& movement, const TurningStatistics& turning);
