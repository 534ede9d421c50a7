// Brings the GPU back after a fault or a hang.
#pragma once

void kpqRecover();                // recovery thread: if the recovery's state or stalled queues require it
void kpqInterruptPostRecovery();  // interrupt thread: ends the work that the GPU has lost, and starts more
