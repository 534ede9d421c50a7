#include "hub/motion/fall/rest_log.h"

void RestLog::add(Vector3 acceleration, u64 time, float min_jerk) {
  constexpr u32 kSamples = 1500;
  samples_.push(acceleration);
  if (!samples_.is_full()) return;
  const Vector3 jerk = samples_.at(0) + samples_.at(1) - samples_.at(2) - samples_.at(3);
  const float x = acceleration.x;
  const bool is_along = (x >= -0.9916f && x <= -0.954f) || (x >= 0.959f && x <= 0.9937f);
  if (0.5f * maxAbsComponent(jerk) > min_jerk || !is_along) {
    until_rest_ = kSamples;
    set_active(true, time);
  } else if (until_rest_) {
    --until_rest_;
  } else {
    set_active(false, time);
  }
}

void RestLog::set_active(bool is_active, u64 time) {
  if (!periods_.count()) periods_.push({0, kNoEnd, true});
  if (is_active == is_active_) return;
  is_active_ = is_active;
  periods_.at(periods_.count() - 1).end = time;
  periods_.push({time, kNoEnd, is_active});
}

bool RestLog::was_active(u64 from, u64 to) const {
  for (u32 i = 0; i < periods_.count(); ++i)
    if (periods_.at(i).start <= from && periods_.at(i).end >= to) return periods_.at(i).is_active;
  return true;
}
