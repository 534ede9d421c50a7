#include "hub/sensors/base/state_time.h"

#include <utility>

#include "hub/framework/log.h"
#include "hub/framework/time.h"

void HMXStateTime::add_time() {
  const u64 now = HMX_get_time();
  states_[current_].time += static_cast<u32>(now - last_change_);
  last_change_ = now;
}

void HMXStateTime::reset() {
  const LockGuard guard(lock_);
  states_ = {};
  last_change_ = HMX_get_time();
  states_[current_].entries = 1;
}

void HMXStateTime::accumulate(u32 state) {
  if (state >= states_.size()) HMX_assert_fail(state);
  const LockGuard guard(lock_);
  add_time();
  if (std::exchange(current_, state) != state) ++states_[state].entries;
}

HMXStateTime::State HMXStateTime::read(u32 state) {
  if (state >= states_.size()) HMX_assert_fail(state);
  const LockGuard guard(lock_);
  add_time();
  return states_[state];
}
