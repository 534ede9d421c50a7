#include "gpu/checks/check.h"

#include "gpu/checks/enforcement.h"
#include "gpu/checks/pipes.h"
#include "gpu/checks/progress.h"
#include "gpu/data_masters/compute/compute.h"
#include "gpu/hardware/gpu.h"
#include "gpu/hardware/translation.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/usage.h"
#include "gpu/scheduling/arbitration.h"
#include "gpu/scheduling/compute_request.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/threads/event_timer.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/work/state.h"

u32 kpqIdlePasses, kpqSecondIdlePasses;

namespace {
EventTimer progress_check_timer(kpqBackground, kCheckProgress);
u32 kpqCheckTick;
u64 last_check;  // time of the end of the last check

bool is_check_due(u32 period) { return period && kpqCheckTick % period == 0; }

void run_scheduling_pass() {
  constexpr u32 kAging = 8;
  if (!kpqConfiguration.has_power_controller) kpqUsageReport();
  {
    const LockGuard lock(kpqWorkStateLock);
    if (!kpqSettings.arbitration) kpqArbiterSample(false);
    serve_compute_request();
    if (kpqCheckTick % kAging == 0) expire_time_slices();
  }
  if (kpqCheckTick % kAging) enforce_time_slices();
  kpqRecoveryRecheck();
  limit_compute_time();
  check_progress();
  watch_compute_preemption();
}

void toggle_gpu_clock_gate() {
  using ClockGate = WordRegister<0x10910>;
  const u32 next = !kpqShared.compute->clock_gate;
  modify<ClockGate>(kpqGpu, [=](ClockGate& gate) { gate.word = (gate.word & ~1u) | next; });
  kpqShared.compute->clock_gate = next;
}

void run_hal_maintenance() {
  const LockGuard lock(kpqWorkStateLock);
  kpqHALMaintenance();
}

void count_idle_check_passes() {
  const bool is_idle =
      !has_remaining_work() &&
      !(kpqBackground.bits & (kCheckAllDataMasters | kPauseBackgroundThread | kResumeBackgroundThread));
  kpqIdlePasses = is_idle ? kpqIdlePasses + 1 : 0;
  const u32 mode = kpqStateArea->second_idle[0], passes = kpqStateArea->second_idle[1];
  if (is_idle && passes && mode == 1) ++kpqSecondIdlePasses;
}
}  // namespace

void start_periodic_checks() {
  kpqIdlePasses = 0;
  kpqSecondIdlePasses = 0;
  if (kpqConfiguration.progress_check_period)
    progress_check_timer.start_periodic(_ksq_timer_ticks_to_us(kpqConfiguration.progress_check_period));
}

void stop_periodic_checks() { progress_check_timer.cancel(); }

void KPQAcceleratorCheckGPUProgress(u32, u32&) {
  const GpuConfiguration& periods = kpqConfiguration;
  if (!(kpqPowerState & kGpuOn) || !progress_check_timer.is_armed()) return;
  // If a check was delayed, the timer can expire again immediately afterwards. Between two checks, work must have time to
  // make progress or to stop.
  if (_ksq_timebase_now() - last_check < periods.progress_check_period / 2) return;
  ++kpqCheckTick;
  report(GpuEvent::kProgressCheckBegin);
  kpqSettingsReload();
  if (is_check_due(kpqSettings.compute_request_period)) kpqComputeSliceStop();
  if (has_power_control() && is_check_due(periods.usage_period)) kpqUsageReport();
  if (is_check_due(periods.scheduling_period)) run_scheduling_pass();
  if (is_check_due(kpqSettings.forced_stop_period)) stop_work_periodically();
  if (is_check_due(periods.maintenance_period)) run_hal_maintenance();
  if (is_check_due(kpqSettings.clock_gate_period)) toggle_gpu_clock_gate();
  apply_test_arbitration(kpqCheckTick);
  if (is_check_due(periods.power_period)) kpqPostEvent(kpqPower, 1 << kChangeToRandomPerformanceState);
  count_idle_check_passes();
  report(GpuEvent::kProgressCheckEnd);
  dump_pipes();
  last_check = _ksq_timebase_now();
}
