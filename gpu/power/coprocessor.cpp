// The coprocessor's own power states. The GPU must be off while the coprocessor sleeps.
#include "gpu/hardware/gpu.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/registers.h"
#include "gpu/performance/timers.h"
#include "gpu/power/power.h"
#include "gpu/power/power_controller.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/statistics.h"
#include "gpu/threads/events.h"
#include "gpu/work/state.h"
#include "kernel/crash.h"
#include "kernel/platform/platform.h"
#include "kernel/power/power.h"

_ksq_semaphore kpqPowerDownDone, kpqPowerDownAck, kpqPowerDownResume;
bool kpqSleepIsNear;

namespace {
void set_awake(u32 is_awake) {
  kpqStateArea->is_awake = is_awake;
  memory_barrier();
}

void trace_power_change(u32 is_awake, u32 state) {
  report(GpuEvent::kCoprocessorPowerChanged, is_awake, state, kpqShared.power->transition);
}

void post_power_statistic(u32 is_awake) {
  kpqStatsPost(GpuStatisticRecord{.kind = kStatisticCoprocessorPower, .time = now(), .words = {is_awake}});
}

void handle_wake_up(u32 from) {
  update_time_offset();
  post_power_statistic(1);
  trace_power_change(1, from);
  if (from == KSQ_POWER_NAP) {
    if (kpqRingsPending()) kpqPostEvent(kpqBackground, kCheckAllDataMasters);
  } else {
    apply_power_controller_option();
    begin_power_control();
    kpqHALApplyCoprocessorOption();
    ignore(KSQ_semaphore_signal(&kpqPowerDownResume));
    kpqPostEvent(kpqBackground, kLowPowerEnd);
  }
  kpqPostEvent(kpqBackground, kWakeBackgroundThread);  // to map memory that the host may have added
  set_awake(1);
}

void enter_sleep() {
  trace_power_change(0, KSQ_POWER_SLEEP);
  kpqSleepIsNear = true;
  kpqPostEvent(kpqBackground, kLowPowerBegin);
  ignore(KSQ_semaphore_wait(&kpqPowerDownAck));
  kpqSleepIsNear = false;
  if (kpqPerformanceState && has_power_control())
    KSQ_abort("GPU is Powered On while we are about to Power down Klomp");
  kpqStateArea->reserved = 0;
  report(GpuEvent::kLowPowerEntered, 0, KSQ_POWER_SLEEP, kpqShared.power->transition);
  post_power_statistic(0);
  set_awake(0);
}

void enter_nap() {
  trace_power_change(0, KSQ_POWER_NAP);
  post_power_statistic(0);
  set_awake(0);
}

void kpqLocalPowerCallback(void*, const KSQ_power_change& change) {
  const u32 from = change.from, to = change.to;
  if (from == KSQ_POWER_SLEEP && to == KSQ_POWER_NAP)
    KSQ_abort("Transitioning from KSQ_POWER_SLEEP to KSQ_POWER_NAP directly");
  if (from == KSQ_POWER_NAP && to == KSQ_POWER_SLEEP)
    KSQ_abort("Transitioning from KSQ_POWER_NAP to KSQ_POWER_SLEEP directly");
  if (change.begins_sleep) enter_sleep();
  if (change.ends_sleep) handle_wake_up(KSQ_POWER_SLEEP);
  if (!change.is_idle) return;
  if (change.is_power_down()) enter_nap();
  if (change.is_power_up()) handle_wake_up(KSQ_POWER_NAP);
}

// Selects how the core sleeps in the state KSQ_POWER_SLEEP: while the host is awake, the core only waits for an
// interrupt; while the host sleeps, the core is switched off.
void kpqHostPowerCallback(void*, const KSQ_power_change& change) {
  report(GpuEvent::kHostPowerChanged, change.from, change.to);
  if (change.ends_sleep) _ksq_power_set_deep_idle_mode(KSQ_DEEP_IDLE_WAITS);
  if (change.begins_sleep) _ksq_power_set_deep_idle_mode(KSQ_DEEP_IDLE_IS_OFF);
}
}  // namespace

void kpqArmIdleTimer() {
  constexpr u64 kUnit = 1000, kLongUnit = 10'000;  // in microseconds
  if (!kpqConfiguration.follows_host_power || !has_power_control() || kpqSleepIsNear) return;
  report(GpuEvent::kIdleTimerArmed);
  kpqIdleTimer.start_once(kpqSettings.idle_delay * (kpqConfiguration.long_idle_delay ? kLongUnit : kUnit));
}

void register_coprocessor_power_callback() {
  constexpr u32 kRoute = 0;
  KSQ_require(KSQ_power_register_callback(kpqLocalPowerCallback, nullptr));
  KSQ_require(_ksq_power_register_route_callback(kRoute, kpqHostPowerCallback, nullptr));
  begin_power_control();
  set_current_state(+read<PerformanceControl>(power_controller()).state);
  _ksq_power_set_mode2();
}
