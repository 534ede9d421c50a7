#include "display/expert/power_policy.h"

#include <iterator>

#include "kernel/power/power.h"
#include "kit/work/time.h"

u32 PowerPolicy::idle_mode(u64 wake_deadline, u64 now) const {
  constexpr u32 kNap = 1, kGated = 2;
  if (wake_deadline <= now || wake_deadline - now >= sleep_threshold) return KSQ_PLATFORM_IDLE_AS_SLEEP;
  return wake_deadline - now < gate_threshold ? kGated : kNap;
}

void PowerTrace::record(Event event, u64 first, u64 second, u64 third) {
  records_[next_] = {pyx_time_now_us(), event, {first, second, third}};
  next_ = (next_ + 1) % std::size(records_);
}
