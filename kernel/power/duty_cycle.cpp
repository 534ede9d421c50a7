#include "kernel/power/duty_cycle.h"

#include "kernel/core/generic_timer.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/power/power.h"

DutyCycle _ksq_duty_cycle;

u32 KSQ_power_get_duty_cycle() {
  const KSQ_power_times now = _ksq_power_get_times();
  const u64 total = now.awake + now.asleep;
  return total ? static_cast<u32>(now.awake * 100 / total) : 100;
}

KSQ_power_times _ksq_power_get_times() {
  const InterruptGuard masked;
  const u64 asleep = _ksq_duty_cycle.asleep;
  return {read_counter() - _ksq_duty_cycle.started_at - asleep, asleep};
}

u32 _ksq_power_sleep_count() { return _ksq_wait_entries; }
u32 _ksq_power_wake_count() { return _ksq_wait_lost_state; }
