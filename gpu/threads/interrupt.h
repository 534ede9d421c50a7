// The GPU's interrupts, and the thread that answers them.
#pragma once

void kpqInterruptSetup();
void kpqEnableGpuInterrupts();  // whenever the GPU was off
