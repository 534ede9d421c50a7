#include "sense/heart_rate/scheduler/spot_rule.h"

#include <numeric>

namespace {
constexpr u64 kLeastInterval = 7'200'000,
              kMostInterval = 244'800'000;  // between results that belong together
constexpr u64 kMinute = 60 * u64{24'000'000};
}  // namespace

void SpotRule::clear() {
  motion_ = {};
  next_ = 0;
  is_full_ = false;
  last_time_ = 0;
}

const SpotRule::Published& SpotRule::judge(u64 time, u8 motion_count, bool is_first) {
  const u64 interval = time - last_time_;
  if (last_time_ && (interval < kLeastInterval || interval > kMostInterval)) {
    clear();
  } else {
    motion_[next_] = motion_count;
    next_ = (next_ + 1) % motion_.size();
    is_full_ |= next_ == 0;
  }
  last_time_ = time;

  const u32 sum = std::accumulate(motion_.begin(), motion_.end(), 0u);
  Trigger trigger = kNone;
  if (sum < kMotionLimit) {
    if (is_first)
      trigger = time >= last_end + period_minutes * kMinute ? kFirst : kNone;
    else
      trigger = is_full_ ? kRegular : kNone;
  }
  return published_ = {time, trigger, is_first, static_cast<u8>(sum)};
}
