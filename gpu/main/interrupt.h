// The GPU's interrupts, and the thread that answers them.
#pragma once
#include "common/types.h"

void kpqInterruptSetup();
void kpqEnableGpuInterrupts();  // whenever the GPU was off
void kpqDisableGpuInterrupts();
extern u32 kpqIrqEnableMask;

// Interrupts come in groups, which events name. Their work can also be asked for by an event of the thread.
enum InterruptGroup : u32 { kMemory = 0, kUnserved = 2, kWork = 3 };
void kpqCompletionProcess(u32 group, u32 is_asked_for);

// What the interrupt thread knows of the GPU's power: bits.
enum GpuPowerView : u32 { kViewOn = 2, kViewOff = 4, kViewGoesOff = 8 };
extern u32 kpqIrqPowerView;
extern u32 kpqRecoveryCause;  // interrupts that told of a fault
