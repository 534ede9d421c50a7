#include "gpu/hardware/interrupts.h"

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "kernel/crash.h"
#include "kernel/devices/interrupt_lines.h"

u32 kpqRecoveryCause, kpqIrqEnableMask;

namespace {
constexpr u32 kGpuInterrupt = 0x1'0000, kWIQInterruptLine = 0x1'0004;
constexpr u32 kUnusedInterruptLines[] = {0x1'0001, 0x1'0002, 0x1'0003, 0x1'0006};

u32 fault_mask;

void kpqGpuInterruptHandler(void*) {
  // The interrupt thread enables the interrupt again after reading the causes.
  ignore(KSQ_interrupt_disable(kGpuInterrupt));
  // An interrupt can arrive when the GPU is already being switched off, and its registers are no longer accessible.
  if (kpqPerformanceState && read<InterruptStatus>(kpqGpu).word & fault_mask)
    kpqPostEvent(kpqRecovery, kGpuFault);
  kpqPostEvent(kpqInterrupt, kGpuInterrupted);
}

void kpqWIQInterruptHandler(void*) {
  using Cause = WordRegister<4>;
  using InterruptAcknowledgement = WordRegister<0x1AC>;
  constexpr u32 kCause = 0x162, kCauseBits = 0x1FF;
  ignore(KSQ_interrupt_disable(kWIQInterruptLine));
  if ((read<Cause>(gpu_register_window(kInterruptCauseWindow)).word & kCauseBits) != kCause)
    KSQ_abort("%s: !!! Fatal Error: WIQ unexpected interupt received!", __func__);
  write(gpu_register_window(kInterruptAcknowledgeWindow), InterruptAcknowledgement{4});
  finish_register_accesses();  // otherwise, the line could still be raised when it is enabled
  ignore(KSQ_interrupt_enable(kWIQInterruptLine));
}
}  // namespace

void kpqInterruptSetup() {
  constexpr u32 kVariant2 = 2;
  const bool is_variant2 = kpqConfiguration.variant == kVariant2;
  fault_mask = kPageFault | (is_variant2 ? kVariant2InterruptsMask : 0);
  kpqIrqEnableMask = kHandledInterruptsMask | (is_variant2 ? kVariant2InterruptsMask : 0);
  for (const u32 line : kUnusedInterruptLines) ignore(KSQ_interrupt_disable(line));
  KSQ_interrupt_attach(kWIQInterruptLine, kpqWIQInterruptHandler, nullptr);
  KSQ_interrupt_attach(kGpuInterrupt, kpqGpuInterruptHandler, nullptr);
}

void kpqDisableGpuInterrupts() {
  ignore(KSQ_interrupt_disable(kGpuInterrupt));
  ignore(KSQ_interrupt_disable(kWIQInterruptLine));
}

void kpqEnableGpuInterrupts() {
  kpqRecoveryCause = 0;
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
  ignore(KSQ_interrupt_enable(kGpuInterrupt));
  ignore(KSQ_interrupt_enable(kWIQInterruptLine));
}

void clear_interrupts(u32 interrupts) {
  write(kpqGpu, InterruptClear{interrupts});
  ignore(KSQ_interrupt_enable(kGpuInterrupt));
}

bool has_fault(u32 interrupts) { return interrupts & fault_mask; }
