#include "hub/motion/elevation/pressure_rate.h"

#include "common/durations.h"
#include "hub/motion/core/log.h"

void PressureRate::set_enabled(bool on) {
  if (on == (interval_ != kOff)) return;
  interval_ = on ? kShort : kOff;
  since_ = 0;
}

void PressureRate::update(const MotionStateRecord& state) {
  constexpr u32 kRested = kResting | kStill;
  if (interval_ == kOff || (is_fixed_ && !is_always_on_)) return;
  const u64 now = state.classifyTime, slow_after = (is_always_on_ ? 60 : 5) * kSecond;
  if (!since_) since_ = now;
  if (interval_ == kLong) {
    if (state.activityCode & kNotMoving) since_ = now;
    if (now - since_ > 2 * kSecond) {
      select_interval(kShort, now);
      QVR_LOG("[Pressure] fast rate");
    }
  } else {
    if (!(state.activityCode & kRested)) since_ = now;
    if (now - since_ > slow_after) {
      select_interval(kLong, now);
      QVR_LOG("[Pressure] slow rate");
    }
  }
}

void PressureRate::select_interval(Interval interval, u64 time) {
  interval_ = interval;
  since_ = time;
}
