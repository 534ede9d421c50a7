// The interrupt thread. It serves the GPU's interrupts, and starts work on the GPU.
#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/dispatch/dispatch.h"
#include "gpu/hardware/gpu.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/main/threads.h"
#include "gpu/performance/performance_state.h"
#include "gpu/recovery/recovery.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/threads/recovery_state.h"
#include "kernel/crash.h"
#include "kernel/devices/interrupt_lines.h"

namespace {
// The GPU's interrupts are served in groups. Two groups are also served without an interrupt: kMemory after the event
// kVertexMemoryNeeded, and kWork after kRunWork.
enum InterruptGroup : u32 { kMemory = 0, kUnhandled = 2, kWork = 3 };
constexpr u32 kMemoryInterruptsMask = 0x33'0000, kWorkInterruptsMask = 0x700'3071,
              kUnhandledInterruptBit = 0x2000'0000;

void kpqCompletionProcess(u32 group, u32) {
  if (group == kWork && !kpqRecoveryFlag) kpqCompletionPass();
  if (group == kMemory) kpqVertex.handle_memory_requests();
  if (group == kUnhandled) kpqIrqPending &= ~kUnhandledInterruptBit;
}

void kpqGpuInterruptEvent(u32, u32& remaining) {
  if (!kpqPerformanceState) return;  // the GPU was switched off meanwhile, which has cleared its interrupts
  kpqIrqPending |= read<InterruptStatus>(kpqGpu).word & kpqIrqEnableMask;
  // After a fault, the recovery thread takes over.
  if (has_fault(kpqIrqPending)) {
    kpqPostEvent(kpqRecovery, kGpuFault);
    return;
  }
  clear_interrupts(kpqIrqPending);
  for (const auto& [interrupts, group] : {std::pair{kWorkInterruptsMask, kWork},
                                          {kMemoryInterruptsMask, kMemory},
                                          {kUnhandledInterruptBit, kUnhandled}}) {
    if (!(kpqIrqPending & interrupts)) continue;
    report(GpuEvent::kInterruptBegin, group, remaining, kpqIrqPending);
    kpqCompletionProcess(group, 0);
    report(GpuEvent::kInterruptEnd, group, remaining, kpqIrqPending);
  }
}

void kpqCompletionEvent(u32 group, u32& remaining) {
  constexpr u32 kNone = ~u32{0};
  report(GpuEvent::kInterruptBegin, group, remaining, kNone);
  kpqCompletionProcess(group, 1);
  report(GpuEvent::kInterruptEnd, group, remaining, kNone);
}

void kpqIrqPowerViewSet(u32 event, u32&) {
  if (event == kGpuIsOn) kpqIrqPowerView = kReportedOn;
  if (event == kGpuIsOff) kpqIrqPowerView = kReportedOff;
  if (event == kGpuPoweringDown) kpqIrqPowerView |= kReportedPoweringDown;
}

void kpqInterruptHold(u32 event, u32& remaining) {
  if (event == kPauseInterruptThread) {
    kpqInterrupt.hold(remaining, kpqRecoveryDropsWork);
    return;
  }
  if (kpqInterrupt.discards_events()) {
    kpqIrqPowerView = kReportedOff;
    kpqHoldFlag = 0;
  } else {
    kpqInterruptPostRecovery();
  }
  kpqInterrupt.release(remaining);
}

constexpr EventHandler kInterruptHandlers[] = {
    {kGpuInterrupted, kpqGpuInterruptEvent},
    {kResumeInterruptThread, kpqInterruptHold, kResumeInterruptThread},
    {kPauseInterruptThread, kpqInterruptHold, kPauseInterruptThread},
    {kGpuIsOn, kpqIrqPowerViewSet, kGpuIsOn},
    {kGpuIsOff, kpqIrqPowerViewSet, kGpuIsOff},
    {kGpuPoweringDown, kpqIrqPowerViewSet, kGpuPoweringDown},
    {kVertexMemoryNeeded, kpqCompletionEvent, kMemory},
    {kRunWork, kpqCompletionEvent, kWork},
};
}  // namespace

void kpqInterruptThread(void*) {
  for (;;) {
    const u32 events = kpqInterrupt.wait();
    const LockGuard lock(kpqWorkStateLock);
    kpqInterrupt.serve(events, kInterruptHandlers);
  }
}
