#include "gpu/checks/check.h"
#include "gpu/counters/counters.h"
#include "gpu/dispatch/dispatch.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/hardware/translation.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/memory/settings.h"
#include "gpu/performance/performance_state.h"
#include "gpu/power/power.h"
#include "gpu/reports/usage.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/data_master.h"
#include "gpu/work/idle.h"
#include "kernel/crash.h"

namespace {
void prepare_scheduler() {
  const LockGuard lock(kpqWorkStateLock);
  // If a recovery began while the GPU was off, new work must stay blocked until the recovery has marked the running
  // work as lost. Otherwise, the recovery would mark the new work, too.
  const u32 hold = kpqRecoveryState == GpuRecoveryRecord::kHangSuspected ? 0 : kpqHoldFlag;
  kpqSchedulerStart();
  kpqHoldFlag = hold;
  kpqTimeSliceReset(false);
  if (kpqRecoveryState == GpuRecoveryRecord::kInProgress) kpqRecoveryFlag = 1;
}
}  // namespace

void kpqPowerKick() {
  kpqIdlePasses = 0;
  if (kpqPowerState & kGpuOn) return;
  update_time_offset();
  restart_usage_if_clock_was_set_back();
  kpqSettingsReload();
  kpqDataMasterOpsInit();
  kpqPowerState = (kpqPowerState & kSleepRequested) | kGpuOn;
  const u32 power_ups = kpqShared.power->power_ups;
  // Posted separately, so that kGpuNeeded cancels the idle timer before kPowerUp switches the GPU on.
  kpqPostEvent(kpqPower, 1 << kGpuNeeded);
  kpqPostEvent(kpqPower, 1 << kPowerUp);
  ignore(KSQ_semaphore_wait(&kpqPowerDownDone));
  prepare_scheduler();
  if (!kpqPerformanceState) KSQ_abort("GPU is not powered on after power kick!");
  kpqGpuWorkSetup();
  kpqLoadTranslationContexts();
  kpqIrqPending = 0;
  kpqEnableGpuInterrupts();
  // The GPU has stayed on if the limit that required its power-down has changed before its work had stopped.
  restore_counters(kpqShared.power->power_ups != power_ups);
  start_periodic_checks();
  kpqUsageTimersResume();
}
