#include "hub/motion/fall/rest_log.h"

void ActivePeriodLog::add(Vector3 acceleration, u64 time, float min_jerk) {
  constexpr u32 kSamples = 1500;
  samples_.push(acceleration);
  if (!samples_.is_full()) return;
  const Vector3 jerk = samples_.at(0) + samples_.at(1) - samples_.at(2) - samples_.at(3);
  const float x = acceleration.x;
  const bool is_along = (x >= -0.9916f && x <= -0.954f) || (x >= 0.959f && x <= 0.9937f);
  if (0.5f * maxAbsComponent(jerk) > min_jerk || !is_along) {
    until_rest_ = kSamples;
    set(true, time);
  } else if (until_rest_) {
    --until_rest_;
  } else {
    set(false, time);
  }
}

void ActivePeriodLog::set(bool is_active, u64 time) {
  if (!stretches_.count()) stretches_.push({0, kNoEnd, true});
  if (is_active == is_active_) return;
  is_active_ = is_active;
  stretches_.at(stretches_.count() - 1).end = time;
  stretches_.push({time, kNoEnd, is_active});
}

bool ActivePeriodLog::was_active(u64 from, u64 to) const {
  for (u32 i = 0; i < stretches_.count(); ++i)
    if (stretches_.at(i).start <= from && stretches_.at(i).end >= to) return stretches_.at(i).is_active;
  return true;
}
