// The GPU's interrupts, and the thread that answers them.
#pragma once
#include "common/types.h"

void kpqInterruptSetup();
void kpqEnableGpuInterrupts();  // whenever the GPU was off
void kpqDisableGpuInterrupts();
extern u32 kpqIrqEnableMask;

// What the interrupt thread knows of the GPU's power: bits.
enum GpuPowerView : u32 { kViewOn = 2, kViewOff = 4, kViewGoesOff = 8 };
extern u32 kpqIrqPowerView;
extern u32 kpqRecoveryCause;  // interrupts that told of a fault
