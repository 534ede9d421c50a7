// Recovers the GPU after a fault or a hang.
#pragma once

void kpqRecover();  // on the recovery thread: restarts the GPU if a recovery has begun or its queues hang
// On the interrupt thread: ends the work that the GPU has lost, and starts other work.
void kpqInterruptPostRecovery();
