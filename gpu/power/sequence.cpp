#include "gpu/power/sequence.h"

#include "gpu/counters/counters.h"
#include "gpu/performance/control.h"
#include "gpu/performance/controller.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/registers.h"
#include "gpu/performance/timers.h"
#include "gpu/power/power.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/statistics.h"
#include "gpu/threads/events.h"
#include "gpu/work/channel.h"
#include "kernel/crash.h"
#include "kernel/memory/order.h"
#include "kernel/power/power.h"

namespace {
bool keeps_awake = true;  // whether a power hold keeps the coprocessor awake, as it does from start-up on

void keep_coprocessor_awake() {
  if (keeps_awake) return;
  keeps_awake = true;
  _ksq_power_hold_update(true);
}

// The host may set only the parameters of the control loops, and leave the values at 0 that the loops calculate. A limit
// of 0 would keep the GPU off: the power limiter does not run before the GPU has been idle, and never runs if the fast
// limiter replaces it.
void choose_initial_control_values(GpuPowerRecord& record) {
  if (!record.load.target) record.load.target = record.default_load;
  if (!record.power_limiter.level)
    record.power_limiter.level =
        record.has_fast_limiter ? highest_performance_state() * 100 : output_level(record.power_limiter);
}

void begin_performance_control(GpuPowerRecord& record, u64 time) {
  record.start = time;
  record.previous_start = time;
  record.energy_time = time;
  record.end = time + record.period;
  record.first_end = record.end;
  record.mode = GpuPowerRecord::kOnePerformanceState;
  record.candidates[0] = kpqPerformanceState;
  record.candidates[1] = kpqPerformanceState;
  record.transition = GpuPowerRecord::kOn;
  record.on_since = record.powered_on;
  record.residency_time = static_cast<u32>(time);
  record.residency_weight = 1;
  record.off_since = 0;
  record.on_time = 0;
  record.is_off = 0;
  record.has_begun = 1;
  choose_initial_control_values(record);
}

// Called when the GPU is switched on again in the same control period in which it was switched off. Continues with the
// performance states that were planned for this period.
void resume_control_period(GpuPowerRecord& record) {
  record_powered_time(record, now());
  switch (record.mode) {
    case GpuPowerRecord::kTwoPerformanceStates: schedule_performance_state_change(record); break;
    case GpuPowerRecord::kPartlyOff: record.is_upper = 1; [[fallthrough]];
    case GpuPowerRecord::kOnePerformanceState:
      record.transition = GpuPowerRecord::kOn;
      apply_planned_performance_state(record);
      return;
    default: KSQ_abort("%s: !!! Fatal Error: Unknown Power state mode!", "kpqPowerHandlePowerUp");
  }
}

void control(GpuPowerRecord& record, u64 time, bool from_recovery) {
  if (!record.has_begun) {
    begin_performance_control(record, time);
    arm_control_period_timer(record);
    return;
  }
  record.residency_time = static_cast<u32>(time);
  record.residency_weight = 1;
  if (from_recovery) {
    record_powered_time(record, time);
    return;
  }
  if (time < record.start) record.start = time - record.period;  // the host has set its clock back
  const u64 periods = record.period ? (time - record.start) / record.period : 0;
  if (periods)
    account_for_missed_control_periods(record, periods);
  else
    resume_control_period(record);
  arm_control_period_timer(record);
  trace_control_values(record);
}

void report_power_on(GpuPowerRecord& record, u64 time, u64 off_duration) {
  kpqStateArea->performance_state = kpqPerformanceState;
  memory_barrier();
  report(GpuEvent::kPerformanceStateChanged, kpqPerformanceState, 0, off_duration >> 32,
         static_cast<u32>(off_duration));
  kpqStatsPost(GpuStatisticRecord{.kind = kStatisticPoweredOn, .time = off_duration});
  post_performance_statistic(time, record.mode == GpuPowerRecord::kPartlyOff, 0);
}

void record_power_off(GpuPowerRecord& record) {
  count_residency(record);
  const u64 time = now();
  record.powered_off = time;
  record.residency_weight = 0;
  record_idle_time(record, time);
  if (record.uses_energy_counters && has_power_control()) read_energy_counters(record);
}
}  // namespace

void release_power_hold() {
  if (!keeps_awake) return;
  keeps_awake = false;
  _ksq_power_hold_update(false);
}

void kpqPowerHandlePowerUp(GpuPowerRecord& record, u32 state, bool from_recovery) {
  constexpr u32 kTimeout = 1000;
  keep_coprocessor_awake();
  if (has_power_control() || is_switched_off_by_performance_control())
    kpqPollKlompReg(state, kAfterPreviousChange, kTimeout);
  else
    set_current_state(1);
  if (!from_recovery) kpqPostEvent(kpqInterrupt, kGpuIsOn);
  if (has_power_control()) {
    {
      const LockGuard lock(kpqWorkStateLock);
      set_current_state(+read<PerformanceControl>(power_controller()).state);
    }
    const u64 time = now();
    if (time < record.powered_off) record.powered_off = time;  // the host has set its clock back
    record.powered_on = time;
    report_power_on(record, time, time - record.powered_off);
    kpqPowerEstimatorProgram(kStartEstimator, kpqPerformanceState);
    control(record, time, from_recovery);
  }
  ++record.power_ups;
}

void kpqPowerHandlePowerDown(GpuPowerRecord& record, GpuPowerRecord::Transition transition, bool stays_off) {
  if (!kpqPerformanceState && stays_off) {
    record.transition = GpuPowerRecord::kOffUntilNeeded;
    kpqArmIdleTimer();
    return;
  }
  const bool is_for_a_part = !stays_off && record.mode == GpuPowerRecord::kPartlyOff &&
                             record.transition == GpuPowerRecord::kTurningOff;
  const u32 off = is_for_a_part ? record.off_ticks : 0;
  record.transition = transition;
  kpqPostEvent(kpqInterrupt, kGpuIsOff);
  power_off_gpu(record, off, stays_off, false);
  if (kpqConfiguration.continues_control_period) record.transition = GpuPowerRecord::kOn;
}

void power_off_gpu(GpuPowerRecord& record, u32 off_ticks, bool stays_off, bool keeps_timers) {
  suspend_counters();
  const u64 powered_off = record.powered_off;
  record_power_off(record);
  kpqPowerOffDone(off_ticks, record.powered_off - record.powered_on, stays_off, keeps_timers);
  if (kpqConfiguration.continues_control_period) record.powered_off = powered_off;
}

void kpqPowerOffDone(u32 off, u64 was_on, bool stays_off, bool keeps_timers) {
  constexpr u32 kTimeout = 1000;
  kpqStateArea->performance_state = 0;
  memory_barrier();
  kpqStatsPost(GpuStatisticRecord{.kind = kStatisticPoweredOff, .time = was_on});
  report(GpuEvent::kPerformanceStateChanged, 0, kpqPerformanceState, off);
  if (!keeps_timers) kpqPeriodTimer.cancel();
  kpqPollKlompReg(0, kAtOnce, kTimeout);
  post_performance_statistic(now(), stays_off, 0);
  if (keeps_timers) return;
  if (off) {
    kpqOffTimer.start_once(_ksq_timer_ticks_to_us(off));
    return;
  }
  kpqSwitchTimer.cancel();
  kpqArmIdleTimer();
}
