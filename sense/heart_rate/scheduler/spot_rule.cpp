#include "sense/heart_rate/scheduler/spot_rule.h"

#include <numeric>

#include "sense/heart_rate/results/result.h"
#include "sense/heart_rate/scheduler/manner.h"

void SpotRule::clear() {
  motion_ = {};
  next_ = 0;
  is_full_ = false;
  last_time_ = 0;
}

const SpotRule::Published& SpotRule::judge(u64 time, u8 motion_count, bool is_first) {
  if (last_time_ && !belongs_to_last(time - last_time_)) {
    clear();
  } else {
    motion_[next_] = motion_count;
    next_ = (next_ + 1) % motion_.size();
    is_full_ |= next_ == 0;
  }
  last_time_ = time;

  const u32 sum = std::accumulate(motion_.begin(), motion_.end(), 0u);
  Trigger trigger = kNone;
  const bool may_be_short = is_first && !kSchedulerManner.first_spot_needs_rest;
  if (sum < kMotionLimit && (is_full_ || may_be_short)) {
    const bool is_due = time >= last_end + period_minutes * 60 * sensing_second;
    trigger = !is_first ? kRegular : is_due ? kFirst : kNone;
  }
  return published_ = {time, trigger, is_first, static_cast<u8>(sum)};
}
