#include "gpu/main/interrupt.h"

#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/hardware/gpu.h"
#include "gpu/main/threads.h"
#include "gpu/memory/init_data.h"
#include "gpu/performance/performance_state.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/work.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/host/crashlog.h"

Worker kpqInterrupt(kHoldInterrupt, kReleaseInterrupt);
u32 kpqIrqPowerView = kViewOff;
u32 kpqRecoveryCause, kpqIrqEnableMask;

namespace {
constexpr u32 kGpuLine = 0x1'0000, kWIQLine = 0x1'0004;
constexpr u32 kUnusedLines[] = {0x1'0001, 0x1'0002, 0x1'0003, 0x1'0006};

constexpr u32 kMemoryInterrupts = 0x33'0000, kWorkInterrupts = 0x700'3071, kUnservedInterrupt = 0x2000'0000;

u32 fault_mask;

void kpqGpuInterruptHandler(void*) {
  ignore(KSQ_interrupt_disable(kGpuLine));  // until the thread has read why
  if (read<InterruptStatus>(kpqGpu).word & fault_mask) kpqPostEvent(kpqRecovery, kGpuFault);
  kpqPostEvent(kpqInterrupt, kGpuInterrupted);
}

void kpqWIQInterruptHandler(void*) {
  using Cause = WordRegister<4>;
  using Reply = WordRegister<0x1AC>;
  constexpr u32 kCause = 0x162, kCauseBits = 0x1FF;
  ignore(KSQ_interrupt_disable(kWIQLine));
  if ((read<Cause>(gpu_window(kInterruptCauseWindow)).word & kCauseBits) != kCause)
    KSQ_abort("%s: !!! Fatal Error: WIQ unexpected interupt received!", __func__);
  write(gpu_window(kInterruptReplyWindow), Reply{4});
  ignore(KSQ_interrupt_enable(kWIQLine));
}

void kpqGpuInterruptEvent(u32, u32& remaining) {
  if (!kpqPerformanceState) return;  // it has gone off since, and its interrupts with it
  kpqIrqPending |= read<InterruptStatus>(kpqGpu).word & kpqIrqEnableMask;
  if (kpqIrqPending & fault_mask) return kpqPostEvent(kpqRecovery, kGpuFault);  // which goes on from here
  write(kpqGpu, InterruptClear{kpqIrqPending});
  ignore(KSQ_interrupt_enable(kGpuLine));
  for (const auto& [interrupts, group] :
       {std::pair{kWorkInterrupts, kWork}, {kMemoryInterrupts, kMemory}, {kUnservedInterrupt, kUnserved}}) {
    if (!(kpqIrqPending & interrupts)) continue;
    report(GpuEvent::kInterruptBegins, group, remaining, kpqIrqPending);
    kpqCompletionProcess(group, 0);
    report(GpuEvent::kInterruptEnds, group, remaining, kpqIrqPending);
  }
}

void kpqCompletionEvent(u32 group, u32& remaining) {
  constexpr u32 kNone = ~u32{0};
  report(GpuEvent::kInterruptBegins, group, remaining, kNone);
  kpqCompletionProcess(group, 1);
  report(GpuEvent::kInterruptEnds, group, remaining, kNone);
}

void kpqIrqPowerViewSet(u32 event, u32&) {
  if (event == kGpuIsOn) kpqIrqPowerView = kViewOn;
  if (event == kGpuIsOff) kpqIrqPowerView = kViewOff;
  if (event == kGpuGoesOff) kpqIrqPowerView |= kViewGoesOff;
}

void kpqInterruptHold(u32 event, u32& remaining) {
  if (event == kHoldInterrupt) return kpqInterrupt.hold(remaining, kpqRecoveryDropsWork);
  if (kpqInterrupt.forgets()) {
    kpqIrqPowerView = kViewOff;
    kpqHoldFlag = 0;
  } else {
    kpqInterruptPostRecovery();
  }
  kpqInterrupt.release(remaining);
}

constexpr EventHandler kInterruptHandlers[] = {
    {kGpuInterrupted, kpqGpuInterruptEvent},
    {kReleaseInterrupt, kpqInterruptHold, kReleaseInterrupt},
    {kHoldInterrupt, kpqInterruptHold, kHoldInterrupt},
    {kGpuIsOn, kpqIrqPowerViewSet, kGpuIsOn},
    {kGpuIsOff, kpqIrqPowerViewSet, kGpuIsOff},
    {kGpuGoesOff, kpqIrqPowerViewSet, kGpuGoesOff},
    {kServeVertexMemory, kpqCompletionEvent, kMemory},
    {kRunWork, kpqCompletionEvent, kWork},
};
}  // namespace

void kpqCompletionProcess(u32 group, u32) {
  if (group == kWork && !kpqRecoveryFlag) kpqCompletionPass();
  if (group == kMemory) kpqVertex.serve_memory();
  if (group == kUnserved) kpqIrqPending &= ~kUnservedInterrupt;
}

void kpqInterruptSetup() {
  constexpr u32 kVariant2 = 2;
  const bool is_variant2 = kpqConfiguration.variant == kVariant2;
  fault_mask = kPageFault | (is_variant2 ? kHandledByVariant2 : 0);
  kpqIrqEnableMask = kHandledInterrupts | (is_variant2 ? kHandledByVariant2 : 0);
  for (const u32 line : kUnusedLines) ignore(KSQ_interrupt_disable(line));
  KSQ_interrupt_attach(kWIQLine, kpqWIQInterruptHandler, nullptr);
  KSQ_interrupt_attach(kGpuLine, kpqGpuInterruptHandler, nullptr);
}

void kpqDisableGpuInterrupts() {
  ignore(KSQ_interrupt_disable(kGpuLine));
  ignore(KSQ_interrupt_disable(kWIQLine));
}

void kpqEnableGpuInterrupts() {
  kpqRecoveryCause = 0;
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
  ignore(KSQ_interrupt_enable(kGpuLine));
  ignore(KSQ_interrupt_enable(kWIQLine));
}

void kpqInterruptThread(void*) {
  for (;;) {
    const u32 events = kpqInterrupt.wait();
    const LockGuard lock(kpqWorkStateLock);
    kpqInterrupt.serve(events, kInterruptHandlers);
  }
}
