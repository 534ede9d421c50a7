#include "hub/framework/power_state_manager.h"

#include <utility>

#include "kernel/host/crashlog.h"

IoStatus PowerStateManager::setClientActive(Client client, bool on) {
  if (client >= kClients) KSQ_abort("PSM: Unknown Client Type %d", client);
  const LockGuard guard(lock_);
  if (!on && !counts_[client])
    KSQ_abort("PSM: Imbalance in Power State Calls Client Type %d Request %d", client, on);
  counts_[client] += on ? 1 : -1;
  const u8 before = std::exchange(count_, on ? count_ + 1 : count_ - 1);
  if (before && count_) return IoStatus::ok;
  const IoStatus status = switch_power_(on);
  const u64 now = HMX_get_time();
  (on ? durations_.off : durations_.on) = now - (on ? off_since_ : on_since_);
  (on ? on_since_ : off_since_) = now;
  return status;
}

u8 PowerStateManager::clientCount(Client client) {
  const LockGuard guard(lock_);
  return client < kClients ? counts_[client] : 0;
}
u8 PowerStateManager::count() {
  const LockGuard guard(lock_);
  return count_;
}
PowerStateManager::Durations PowerStateManager::durations() {
  const LockGuard guard(lock_);
  return durations_;
}
