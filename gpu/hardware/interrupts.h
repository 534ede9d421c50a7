// The GPU's interrupt lines. Their handlers only wake the threads that serve the interrupts.
#pragma once
#include "common/types.h"

void kpqInterruptSetup();
void kpqEnableGpuInterrupts();  // call after the GPU was switched on
void kpqDisableGpuInterrupts();
extern u32 kpqIrqEnableMask;  // interrupts that the GPU may raise

// Clears interrupts after the interrupt thread has read them, and enables the interrupt line again.
void clear_interrupts(u32 interrupts);
bool has_fault(u32 interrupts);  // returns whether any of these interrupts requires a recovery

extern u32 kpqRecoveryCause;  // interrupts that have reported a fault; read by the recovery thread
