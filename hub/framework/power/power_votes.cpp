#include "hub/framework/power/power_votes.h"

#include <utility>

#include "kernel/crash.h"

bool PowerVotes::count_vote(u8 client, bool on) {
  if (client >= kClientCount) KSQ_abort("%s: Unknown Client Type %d", initials_, client);
  if (!on && !counts_[client])
    KSQ_abort("%s: Imbalance in Power State Calls Client Type %d Request %d", initials_, client, on);
  counts_[client] += on ? 1 : -1;
  const u8 before = std::exchange(count_, on ? count_ + 1 : count_ - 1);
  return !before || !count_;
}

void PowerVotes::record_change(bool on) {
  const u64 now = HMX_get_time();
  (on ? durations_.off : durations_.on) = now - (on ? off_since_ : on_since_);
  (on ? on_since_ : off_since_) = now;
}

u8 PowerVotes::clientCount(u8 client) {
  const LockGuard guard(lock_);
  return client < kClientCount ? counts_[client] : 0;
}
u8 PowerVotes::count() {
  const LockGuard guard(lock_);
  return count_;
}
PowerVotes::Durations PowerVotes::durations() {
  const LockGuard guard(lock_);
  return durations_;
}
