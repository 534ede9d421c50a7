// The thread that recovers from faults and hangs.
#include "gpu/recovery/recovery.h"

#include "gpu/hardware/gpu.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/main/threads.h"
#include "gpu/memory/init_data.h"
#include "gpu/performance/performance_state.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/state.h"

namespace {
void begin() {
  set_recovery_state(GpuRecoveryRecord::kInProgress);
  kpqHoldFlag = 1;
  kpqRecoveryFlag = 1;
}

void recover_from_fault(GpuRecoveryRecord& info) {
  begin();
  info.reason = GpuRecoveryRecord::kHangOrFault;
  if (kpqPerformanceState) kpqRecoveryCause |= kpqIrqEnableMask & read<InterruptStatus>(kpqGpu).word;
  report(GpuEvent::kRecoveryBegin, 1, kpqRecoveryState);
  kpqRecover();
  report(GpuEvent::kRecoveryEnd, 1, kpqRecoveryState);
}

// Returns whether compute work has ignored a request to stop for too long.
bool did_compute_ignore_stop(GpuRecoveryRecord& info) {
  constexpr u32 kMinPasses = 10;
  GpuComputeInstance& compute = kpqShared.compute->instance;
  if (compute.state != GpuComputeInstance::kRunning || compute.stopping_passes < kMinPasses) return false;
  compute.stopping_passes = 0;
  info.reason = GpuRecoveryRecord::kIgnoredStop;
  info.has_instance = 1;
  info.has_data_master = 1;
  info.instance = 0;
  info.data_master = kCompute;
  return true;
}

void recover_if_needed(GpuRecoveryRecord& info, u32 events) {
  report(GpuEvent::kRecoveryBegin, events, info.host_requested, kpqRecoveryState, has_stalled_queue());
  if (info.host_requested || did_compute_ignore_stop(info)) begin();
  kpqRecover();
  report(GpuEvent::kRecoveryEnd, events, kpqRecoveryState);
}
}  // namespace

void kpqRecoveryThread(void*) {
  GpuRecoveryRecord& info = *kpqShared.recovery;
  // Discards a request and a recovery from before the firmware was restarted.
  info.host_requested = 0;
  kpqMapRequestBlock->recovery_pending = 0;
  set_recovery_state(GpuRecoveryRecord::kNone);
  for (;;) {
    const u32 events = wait_for_events(kpqRecovery);
    if (events & kGpuFault)
      recover_from_fault(info);
    else
      recover_if_needed(info, events);
  }
}
