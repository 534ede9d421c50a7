#include "kernel/power/power.h"

#include <algorithm>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/power/machine.h"
#include "kernel/scheduler/switching.h"

constinit PowerStateMachine _ksq_power;

namespace {
KSQ_status add(PowerCallbacks& callbacks, KSQ_power_callback function, void* context) {
  if (!function) return KSQ_ST_INVALID;
  const LockGuard guard(_ksq_power.lock);
  const bool added = callbacks.add({function, context});
  KSQ_CHECK(added, "NULL != handlers->callbacks");
  return KSQ_ST_OK;
}

// Gives the power thread the highest priority, since its work must not wait for the application's threads.
void wake_power_thread() {
  if (!_ksq_power.thread) return;
  _ksq_thread_set_base_priority(_ksq_power.thread, kPowerThreadPriority);
  ignore(_ksq_thread_wakeup_all(&_ksq_power));
}

bool can_request_power_state(u32 state) {
  switch (state) {
    case KSQ_POWER_OFF:
    case KSQ_POWER_SLEEP_UNREACHABLE:
    case KSQ_POWER_DEEP_SLEEP_UNREACHABLE:
    case KSQ_POWER_DEEP_SLEEP:
    case KSQ_POWER_SLEEP:
    case KSQ_POWER_QUIESCED:
    case KSQ_POWER_ON: return true;
    default: return false;
  }
}
}  // namespace

KSQ_status KSQ_power_register_callback(KSQ_power_callback function, void* context) {
  const KSQ_status status = _ksq_power_register_sleep_callback(function, context);
  return status == KSQ_ST_OK ? add(_ksq_power.nap_callbacks, function, context) : status;
}

KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback function, void* context) {
  return add(_ksq_power.callbacks, function, context);
}

KSQ_status _ksq_power_register_ap_callback(KSQ_power_callback function, void* context) {
  return _ksq_power_register_route_callback(0, function, context);
}

KSQ_status _ksq_power_register_route_callback(u32 route, KSQ_power_callback function, void* context) {
  if (route >= _ksq_power.host_count) return KSQ_ST_NOT_FOUND;
  return add(_ksq_power.hosts[route].callbacks, function, context);
}

KSQ_status _ksq_power_set_primary_callback(u32 route, KSQ_power_callback function, void* context) {
  if (route >= _ksq_power.host_count) return KSQ_ST_NOT_FOUND;
  // Does not take `lock`, which is held during complete transitions: a transition may be waiting for messages of the
  // host that the calling thread has to handle.
  const InterruptGuard whole;
  _ksq_power.hosts[route].primary = {function, context};
  return KSQ_ST_OK;
}

KSQ_status _ksq_power_unregister_callback(KSQ_power_callback function) {
  if (!function) return KSQ_ST_INVALID;
  const LockGuard guard(_ksq_power.lock);
  _ksq_power.nap_callbacks.remove(function);
  const bool removed =
      _ksq_power.callbacks.remove(function) || _ksq_power.hosts[0].callbacks.remove(function);
  return removed ? KSQ_ST_OK : KSQ_ST_NOT_FOUND;
}

KSQ_status _ksq_power_grow_routes(u32 count) {
  if (count > kMaxMailboxRoutes) return KSQ_ST_NO_MEMORY;
  _ksq_power.host_count = std::max(_ksq_power.host_count, count);
  return KSQ_ST_OK;
}

void _ksq_power_request_local_state(u32 state) {
  if (can_request_power_state(state) && _ksq_power.requested.exchange(state) != state) wake_power_thread();
}

void _ksq_power_hold_update(bool take) {
  if (take) {
    ++_ksq_power.holds;
    return;
  }
  u32 holds = _ksq_power.holds;
  while (holds && !_ksq_power.holds.compare_exchange_weak(holds, holds - 1)) {
  }
  if (holds <= 1) ignore(_ksq_thread_wakeup_all(&_ksq_power));
}

void _ksq_power_host_state_changed(u32 route, u32 state, ManagementEndpointState* record) {
  if (route >= _ksq_power.host_count) return;
  HostPowerRecord& host = _ksq_power.hosts[route];
  if (host.requested == state) KSQ_abort("Invalid AP power: %d\n", state);
  host.requested = state;
  host.record = record;
  _ksq_power.changed_hosts |= 1u << route;
  wake_power_thread();
}

bool _ksq_power_state_check(u32 state) { return _ksq_power.keeps_core_state(state); }

u32 _ksq_power_local_state() { return _ksq_power.state; }
u32 _ksq_power_state_being_entered() { return _ksq_power.entering; }
u32 KSQ_power_remote_state(u32 route) {
  return route < _ksq_power.host_count ? _ksq_power.hosts[route].state : u32{KSQ_POWER_OFF};
}

void _ksq_power_set_platform_mode(u32 mode) { _ksq_power.platform_mode = mode; }
u32 _ksq_power_get_platform_mode() { return _ksq_power.platform_mode; }
void _ksq_power_set_idle_timeout(u64 microseconds) {
  constexpr u64 kMaxTime = 0xFFFF'FFFE;  // the next higher value means an unlimited wait
  _ksq_power.idle_timeout = static_cast<u32>(std::min(microseconds, kMaxTime));
}
void _ksq_power_set_deep_idle_mode(u32 mode) { _ksq_power.deep_idle_mode = mode; }
u32 _ksq_power_deep_idle_mode() { return _ksq_power.deep_idle_mode; }
