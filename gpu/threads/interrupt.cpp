#include "gpu/threads/interrupt.h"

#include "gpu/hardware/gpu.h"
#include "gpu/reports/event_ring.h"
#include "gpu/startup/threads.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"
#include "kernel/exceptions/interrupts.h"

namespace {
constexpr u32 kGpuLine = 0x1'0000;

u32 kpqIrqEnableMask;

void kpqGpuInterruptHandler(void*) {
  kpqPostEvent(&kpqInterruptEvents, kGpuInterrupt);
  ignore(KSQ_interrupt_disable(kGpuLine));  // until the thread has read why
}

void kpqGpuInterruptEvent(u32) {
  kpqIrqPending |= read<InterruptStatus>(kpqGpu).word & kpqIrqEnableMask;
  write(kpqGpu, InterruptClear{kpqIrqPending});
  ignore(KSQ_interrupt_enable(kGpuLine));
  report(GpuEvent::kInterruptBegins, kRunWorkBit, 0, kpqIrqPending);
  kpqCompletionPass();
  report(GpuEvent::kInterruptEnds, kRunWorkBit, 0, kpqIrqPending);
}

void kpqCompletionEvent(u32) { kpqCompletionPass(); }

constexpr EventHandler kHandlers[] = {{kGpuInterruptBit, kpqGpuInterruptEvent},
                                      {kRunWorkBit, kpqCompletionEvent}};
}  // namespace

void kpqInterruptSetup() {
  constexpr u32 kVariant2 = 2;
  kpqIrqEnableMask = kHandledInterrupts;
  if (kpqSharedTable->configuration->variant == kVariant2) kpqIrqEnableMask |= kHandledByVariant2;
  KSQ_interrupt_attach(kGpuLine, kpqGpuInterruptHandler, nullptr);
}

void kpqEnableGpuInterrupts() {
  kpqIrqPending = 0;
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
  ignore(KSQ_interrupt_enable(kGpuLine));
}

void kpqInterruptThread(void*) { serve_events(kpqInterruptEvents, kHandlers); }
