// The state of the power machine, which the thread "power" (kernel/platform/power_thread.h) runs.
#pragma once
#include <algorithm>
#include <atomic>

#include "kernel/core/wait.h"
#include "kernel/power/callbacks.h"
#include "kernel/scheduler/lock.h"

struct _ksq_thread;

// Tracks whether the coprocessor, or the host of a route, sleeps. A sleep begins with a state below "nap", and lasts
// until the state "on" is reached.
class SleepTracker {
 public:
  explicit constexpr SleepTracker(bool is_asleep) : is_asleep_(is_asleep) {}

  KSQ_power_change update(KSQ_power_change change) {
    const bool was_asleep = is_asleep_;
    is_asleep_ = change.to != KSQ_POWER_ON && (was_asleep || change.to < KSQ_POWER_NAP);
    change.begins_sleep = is_asleep_ && !was_asleep;
    change.ends_sleep = was_asleep && !is_asleep_;
    return change;
  }

 private:
  bool is_asleep_;
};

// The host's power state on one mailbox route.
struct HostPowerRecord {
  u32 state = KSQ_POWER_OFF;
  SleepTracker sleep{true};
  u32 requested = KSQ_POWER_OFF;              // written by interrupt handlers
  ManagementEndpointState* record = nullptr;  // used to tell the host that its change was handled
  PowerCallback primary;                      // called twice for each change: before and after `callbacks`
  PowerCallbacks callbacks;
};

constexpr u32 kPowerThreadPriority = 63;  // above all other threads

struct PowerStateMachine {
  // The following members are written in any context.
  std::atomic<u32> holds = 1;  // each hold prevents idling; the image starts with one
  std::atomic<u32> requested = KSQ_POWER_OFF;
  std::atomic<u32> changed_hosts = 0;  // a bit for each route; set: its host has announced a new power state

  // The following members are written only by the power thread.
  u32 state = KSQ_POWER_OFF;
  u32 entering = KSQ_POWER_OFF;  // the target during a transition, otherwise equal to `state`
  // The image starts awake, so the first change to the state "on" is not reported as the end of a sleep.
  SleepTracker sleep{false};

  _ksq_lock lock;  // held during complete transitions; protects the callbacks
  PowerCallbacks callbacks;
  PowerCallbacks nap_callbacks;  // the callbacks that are also called for every nap
  HostPowerRecord hosts[kMaxMailboxRoutes];
  u32 host_count = 1;

  u32 idle_timeout = 0;  // in microseconds
  u32 platform_mode = KSQ_PLATFORM_IDLE;
  u32 deep_idle_mode = 0;
  _ksq_thread* thread = nullptr;

  // Relaxed accesses are sufficient: with interrupts masked, the only core sees everything that handlers have written.
  bool has_request() const {
    return changed_hosts.load(std::memory_order_relaxed) ||
           requested.load(std::memory_order_relaxed) != state;
  }
  bool is_kept_awake() const { return holds.load(std::memory_order_relaxed); }
  bool keeps_core_state(u32 target_state) const {
    if (target_state >= KSQ_POWER_QUIESCED) return true;
    if (_ksq_arch_has_retention()) return target_state >= KSQ_POWER_NAP || entering == KSQ_POWER_NAP;
    return target_state >= KSQ_POWER_NAP && platform_mode == KSQ_PLATFORM_WAITS;
  }
  // Returns whether a nap needs no callbacks, no check of timer calls, and no saved state.
  bool can_nap_without_callbacks() const {
    return platform_mode != KSQ_PLATFORM_IDLE_AS_SLEEP && !idle_timeout && nap_callbacks.is_empty() &&
           _ksq_arch_has_retention();
  }
  KSQ_power_change record_state_change(u32 from, u32 to) {
    const u32 lower = std::min(from, to);
    return sleep.update({.from = from,
                         .to = to,
                         .is_idle = entering == KSQ_POWER_NAP,
                         .loses_registers = !keeps_core_state(lower),
                         .resets_session = resets_session(lower)});
  }
};
extern PowerStateMachine _ksq_power;
