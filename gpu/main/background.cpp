// The background thread. It takes work from the host, and completes it.
#include "gpu/checks/check.h"
#include "gpu/counters/counters.h"
#include "gpu/dispatch/dispatch.h"
#include "gpu/main/threads.h"
#include "gpu/memory/host_memory.h"
#include "gpu/memory/init_data.h"
#include "gpu/power/power.h"
#include "gpu/reports/event_ring.h"
#include "gpu/scheduling/compute_request.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/state.h"

namespace {
void kpqBackgroundHold(u32 event, u32& remaining) {
  const bool drops_work = kpqRecoveryDropsWork;
  if (event == kPauseBackgroundThread) {
    if (drops_work) stop_periodic_checks();
    postpone_collection();
    kpqBackground.hold(remaining, drops_work);
    return;
  }
  set_recovery_state(GpuRecoveryRecord::kNone);
  const bool discards_events = kpqBackground.discards_events();
  kpqBackground.release(remaining);
  if (discards_events) reset_power_state();
}

void kpqKickHandler(u32 data_master, u32&) {
  report(GpuEvent::kBackgroundThreadEventBegin, data_master);
  if (kpqMayStartWork()) {
    const bool was_off = !(kpqPowerState & kGpuOn);
    kpqPowerKick();
    kpqSubmitWork(data_master);
    if (was_off) serve_compute_request();  // the GPU may be off again before the first regular check
  } else {  // the GPU is going off or may need a recovery; this event is posted again when work can start
    const GpuPowerRecord& power = *kpqShared.power;
    report(GpuEvent::kWorkPostponed, data_master, power.mode, power.transition, kpqRecoveryState);
  }
  report(GpuEvent::kBackgroundThreadEventEnd, data_master);
}

constexpr EventHandler kBackgroundHandlers[] = {
    {kResumeBackgroundThread, kpqBackgroundHold, kResumeBackgroundThread},
    {kPauseBackgroundThread, kpqBackgroundHold, kPauseBackgroundThread},
    {kPowerDownPossible, kpqBackgroundPowerHandler, kPowerDownPossible},
    {kPowerDownRequested, kpqBackgroundPowerHandler, kPowerDownRequested},
    {kLowPowerEnd, kpqBackgroundPowerHandler, kLowPowerEnd},
    {kLowPowerBegin, kpqBackgroundPowerHandler, kLowPowerBegin},
    {kCheckProgress, KPQAcceleratorCheckGPUProgress},
    {1 << kPixel, kpqKickHandler, kPixel},
    {1 << kVertex, kpqKickHandler, kVertex},
    {1 << kCompute, kpqKickHandler, kCompute},
};
}  // namespace

void kpqBackgroundLoop() {
  if (kpqRingsPending())
    kpqPostEvent(kpqBackground, kCheckAllDataMasters);
  else
    kpqPostEvent(kpqPower, 1 << kPowerUpNotNeeded);
  for (;;) {
    const u32 events = kpqBackground.wait();
    kpqServiceMapRequests();
    kpqBackground.serve(events, kBackgroundHandlers);
    if (!kpqBackground.is_paused()) switch_off_if_unused();
  }
}
