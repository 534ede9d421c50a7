// Recovers the GPU after a fault or a hang.
#pragma once

void kpqRecover();  // on the recovery thread: recovers if the recovery's state or stalled queues require it
// On the interrupt thread: ends the work that the GPU has lost, and starts other work.
void kpqInterruptPostRecovery();
