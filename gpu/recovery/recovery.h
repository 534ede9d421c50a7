// Recovers the GPU after a fault or a hang.
#pragma once

// On the recovery thread: restarts the GPU if kpqRecoveryState is kInProgress, or if the GPU hangs.
void kpqRecover();
// On the interrupt thread: ends the work that the GPU has lost, and starts other work.
void kpqInterruptPostRecovery();
