#include "sense/platform/votes.h"

#include <algorithm>

#include "kernel/core/context.h"
#include "kernel/crash.h"
#include "kernel/power/power.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/devices.h"

_ksq_lock power_hold_lock;

namespace {
struct {
  u32 votes[kDramClientCount];
  u32 count;
} wakes;

bool power_holds[kPowerHoldClientCount];
ClientActivityLevels levels[kActivityLevelClientCount];

// Switches the host's memory on, and sleeps until it is ready, since that takes longer than switching threads.
KSQ_status wake_dram() {
  static _ksq_semaphore ready;
  static PowerDomain::Completion completion{[](void*) { ignore(KSQ_semaphore_signal(&ready)); }};
  power_domains[kDramDomain].enable_and_call(&completion);
  return KSQ_semaphore_wait(&ready);
}
}  // namespace

void dram_wake_vote(u32 client, u32 on) {
  if (wakes.votes[client] == on) return;
  const LockGuard guard(power_hold_lock);
  if (on && wakes.count++ == 0 && wake_dram() != KSQ_ST_OK) KSQ_abort("DRAM wakeup failed");
  if (!on && --wakes.count == 0 &&
      power_domains[kDramDomain].control(KSQ_DOMAIN_RELEASE, 0, nullptr) != KSQ_ST_OK)
    KSQ_abort("DRAM sleep failed");
  wakes.votes[client] = on;
}

u32 power_hold_vote(u32 client, u32 on) {
  if (on > 1) return 2;
  if (!KSQ_arch_in_thread_context()) return 1;
  const LockGuard guard(power_hold_lock);
  if (on != power_holds[client]) _ksq_power_hold_update(on);
  power_holds[client] = on;
  return 0;
}
bool has_power_hold(u32 client) { return power_holds[client]; }

bool is_dram_awake() { return wakes.count; }

void client_level_vote(u32 client, ActivityLevel level) { levels[client] = {static_cast<u32>(level), 0}; }
ClientActivityLevels highest_activity_levels() {
  return {std::ranges::max(levels, {}, &ClientActivityLevels::highest).highest,
          std::ranges::max(levels, {}, &ClientActivityLevels::second_highest).second_highest};
}
