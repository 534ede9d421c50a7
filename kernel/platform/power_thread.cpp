// Performs power transitions one after the other on the thread "power". The thread has the highest priority while it
// has work, and the lowest otherwise, so that it idles the core exactly when no other thread can run.
#include "kernel/platform/power_thread.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "kernel/core/interrupts.h"
#include "kernel/host/management.h"
#include "kernel/platform/platform.h"
#include "kernel/power/machine.h"
#include "kernel/scheduler/scheduler.h"
#include "kernel/threads/wait.h"

namespace {
class PriorityBoost {
 public:
  PriorityBoost() { _ksq_thread_set_base_priority(nullptr, kPowerThreadPriority); }
  ~PriorityBoost() {
    const UnmeasuredInterruptGuard guard;  // so that no request arrives between the check and the change
    if (!_ksq_power.has_request()) set_base_priority(_ksq_power.thread, kIdlePriority, guard);
  }
  PriorityBoost(const PriorityBoost&) = delete;

 private:
  static constexpr u32 kIdlePriority = 0;  // below all other threads
};

KSQ_power_change apply_host_power_change(HostPowerRecord& host, u32 route) {
  const InterruptGuard masked;  // the host must not announce a new state between the next two lines
  _ksq_power.changed_hosts &= ~(1u << route);
  const u32 from = std::exchange(host.state, host.requested);
  return host.sleep.update({.from = from,
                            .to = host.state,
                            .resets_session = resets_session(std::min(from, host.state)),
                            .route = route});
}

void handle_host_power_change(u32 route) {
  const PriorityBoost priority;
  HostPowerRecord& host = _ksq_power.hosts[route];
  {
    const LockGuard guard(_ksq_power.lock);
    // The states are equal if the host has reverted the change before this thread ran. The callbacks are called
    // nevertheless, since their owners may have prepared for the host's sleep.
    KSQ_power_change change = apply_host_power_change(host, route);
    host.primary.call(change);
    host.callbacks.notify_power_up(change);
    change.from = change.to;
    host.primary.call(change);
  }
  ignore(KSQ_platform_ack_remote_power_state(host.state, host.record));
}

void sleep_and_restore_state(u32 state) {
  _ksq_power_sleep(state);
  // After waking up, the core returns to its previous state, unless another state was requested meanwhile.
  u32 served = state;
  _ksq_power.requested.compare_exchange_strong(served, _ksq_power.state);
  _ksq_power.callbacks.notify_power_up(_ksq_power.record_state_change(state, _ksq_power.state));
}

void enter_state(u32 state) {
  const PriorityBoost priority;
  {
    const LockGuard guard(_ksq_power.lock);
    _ksq_power.entering = state;
    const KSQ_power_change change = _ksq_power.record_state_change(_ksq_power.state, state);
    if (change.to > change.from)
      _ksq_power.callbacks.notify_power_up(change);
    else
      _ksq_power.callbacks.notify_power_down(change, [] { return true; });
    if (state >= KSQ_POWER_QUIESCED)
      _ksq_power.state = state;
    else
      sleep_and_restore_state(state);
    _ksq_power.entering = _ksq_power.state;
  }
  ignore(KSQ_platform_ack_local_power_state(_ksq_power.state));
}

u32 idle_state() {
  return _ksq_power.platform_mode == KSQ_PLATFORM_IDLE_AS_SLEEP ? KSQ_POWER_SLEEP : KSQ_POWER_NAP;
}

// Returns the callbacks for an idle period.
const PowerCallbacks& idle_callbacks(u32 state) {
  const bool keeps_all = state == KSQ_POWER_NAP && _ksq_power.keeps_core_state(state);
  return keeps_all ? _ksq_power.nap_callbacks : _ksq_power.callbacks;
}

void idle() {
  const PriorityBoost priority;
  const LockGuard guard(_ksq_power.lock);
  const u32 state = idle_state();
  const PowerCallbacks& callbacks = idle_callbacks(state);
  _ksq_power.entering = KSQ_POWER_NAP;
  // If a hold is taken meanwhile, the transition is cancelled. notify_power_up() then reports the return to the old
  // state to the callbacks that were already called.
  const u32 first_called = callbacks.notify_power_down(
      _ksq_power.record_state_change(_ksq_power.state, state), [] { return _ksq_power.holds == 0; });
  if (first_called == 0) _ksq_power_idle(state);
  callbacks.notify_power_up(_ksq_power.record_state_change(state, _ksq_power.state), first_called);
  _ksq_power.entering = _ksq_power.state;
}

[[gnu::noinline]] bool is_timer_call_due_within(u32 microseconds) {
  u64 deadline;
  return _ksq_timer_next_deadline(&deadline) == KSQ_ST_OK &&
         deadline <= _ksq_timer_ticks_to_us(_ksq_timebase_now()) + microseconds;
}
bool is_timer_call_due_soon() {
  return _ksq_power.idle_timeout && is_timer_call_due_within(_ksq_power.idle_timeout);
}
}  // namespace

KSQ_status KSQ_power_enable() {
  constexpr u64 kStack = 64 << 10;
  _ksq_power_hold_update(false);
  return _ksq_power_start(kStack);
}

KSQ_status _ksq_power_start(u64 stack_size) {
  constexpr u32 kThreadMode = 2;
  _ksq_power.requested = KSQ_POWER_ON;
  KSQ_platform_set_minimum_power_state(KSQ_MINIMUM_RUNNING);
  const PreemptionGuard guard;
  _ksq_thread* const thread = KSQ_thread_create("power", _ksq_power_thread, &_ksq_power, nullptr, stack_size,
                                                kPowerThreadPriority - 1);
  if (!thread) return KSQ_ST_NO_MEMORY;
  _ksq_power.thread = thread;
  _ksq_thread_set_base_priority(thread, kPowerThreadPriority);
  return KSQ_thread_set_attribute(thread, KSQ_THREAD_MODE, kThreadMode);
}

[[gnu::noinline]] void _ksq_power_do_next() {
  const auto has_request = [] { return _ksq_power.has_request(); };
  if (const u32 hosts = _ksq_power.changed_hosts)
    handle_host_power_change(std::countr_zero(hosts));
  else if (const u32 requested = _ksq_power.requested; requested != _ksq_power.state)
    enter_state(requested);
  else if (_ksq_power.holds)
    wait_until(&_ksq_power, [&] { return has_request() || !_ksq_power.holds; });
  else if (is_timer_call_due_soon())
    wait_until(&_ksq_power, _ksq_power.idle_timeout, has_request);
  else
    idle();
}

// `flatten` inlines all the code for entering and leaving a nap.
[[gnu::flatten]] void _ksq_power_thread(void*) {
  for (;;) {
    _ksq_power_nap();
    _ksq_power_do_next();
  }
}
