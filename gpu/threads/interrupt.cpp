#include "gpu/threads/interrupt.h"

#include "gpu/hardware/gpu.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/threads.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "kernel/exceptions/interrupts.h"

namespace {
constexpr u32 kGpuLine = 0x1'0000;
constexpr u32 kWork = 3;  // the group of interrupts and events that are about it

u32 kpqIrqEnableMask;

void kpqGpuInterruptHandler(void*) {
  kpqPostEvent(kpqInterruptEvents, kGpuInterrupted);
  ignore(KSQ_interrupt_disable(kGpuLine));  // until the thread has read why
}

void kpqGpuInterruptEvent(u32, u32& remaining) {
  kpqIrqPending |= read<InterruptStatus>(kpqGpu).word & kpqIrqEnableMask;
  write(kpqGpu, InterruptClear{kpqIrqPending});
  ignore(KSQ_interrupt_enable(kGpuLine));
  report(GpuEvent::kInterruptBegins, kWork, remaining, kpqIrqPending);
  kpqCompletionPass();
  report(GpuEvent::kInterruptEnds, kWork, remaining, kpqIrqPending);
}

void kpqCompletionEvent(u32 group, u32& remaining) {
  constexpr u32 kNoInterrupts = ~u32{0};
  report(GpuEvent::kInterruptBegins, group, remaining, kNoInterrupts);
  kpqCompletionPass();
  report(GpuEvent::kInterruptEnds, group, remaining, kNoInterrupts);
}

constexpr EventHandler kHandlers[] = {
    {kGpuInterrupted, kpqGpuInterruptEvent},
    {kRunWork, kpqCompletionEvent, kWork},
};
}  // namespace

void kpqInterruptSetup() {
  constexpr u32 kVariant2 = 2;
  kpqIrqEnableMask = kHandledInterrupts;
  if (kpqConfiguration.variant == kVariant2) kpqIrqEnableMask |= kHandledByVariant2;
  KSQ_interrupt_attach(kGpuLine, kpqGpuInterruptHandler, nullptr);
}

void kpqEnableGpuInterrupts() {
  kpqIrqPending = 0;
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
  ignore(KSQ_interrupt_enable(kGpuLine));
}

void kpqInterruptThread(void*) {
  for (;;) {
    const u32 events = wait_for_events(kpqInterruptEvents);
    const LockGuard lock(kpqWorkStateLock);
    dispatch_events(events, kHandlers);
  }
}
