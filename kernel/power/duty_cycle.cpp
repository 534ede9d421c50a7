#include "kernel/power/duty_cycle.h"

#include "kernel/exceptions/interrupts.h"
#include "kernel/exceptions/wait.h"
#include "kernel/power/power.h"
#include "kernel/time/timer.h"

namespace {
struct {
  u64 awake = 0, asleep = 0;  // ticks of the periods that are over
  u64 woke_at = 0, slept_at = 0;
} times;  // changed with interrupts masked
}  // namespace

void _ksq_power_count_from_now() { times.woke_at = _ksq_timebase_now(); }

void _ksq_power_falls_asleep() {
  times.slept_at = _ksq_timebase_now();
  times.awake += times.slept_at - times.woke_at;
}

void _ksq_power_is_awake() {
  times.woke_at = _ksq_timebase_now();
  times.asleep += times.woke_at - times.slept_at;
}

u32 KSQ_power_get_duty_cycle() {
  const KSQ_power_times now = _ksq_power_get_times();
  const u64 total = now.awake + now.asleep;
  return total ? static_cast<u32>(now.awake * 100 / total) : 100;
}

KSQ_power_times _ksq_power_get_times() {
  const InterruptsOff masked;
  return {times.awake + _ksq_timebase_now() - times.woke_at, times.asleep};
}

u32 _ksq_power_sleep_count() { return _ksq_wait_entries; }
u32 _ksq_power_wake_count() { return _ksq_wait_lost_state; }
