// What everybody has to know of a recovery while it goes on.
#pragma once
#include "common/types.h"

extern volatile u32 kpqRecoveryFlag;  // the GPU may not answer any more: waits for it end
extern volatile u32 kpqHoldFlag;      // no new work begins

// How far it is, a GpuRecovery::State, which the host sees too; and whether it has given up all work.
extern u32 kpqRecoveryState;
void set_recovery_state(u32 state);
extern bool kpqRecoveryDropsWork;

void kpqRecover();                // recovery thread: if the state or what is known of the queues demands it
void kpqInterruptPostRecovery();  // interrupt thread: what the GPU has lost goes on without it
bool clear_idle_suspects();  // queues that stood still and have nothing on the GPU any more. False: there are none
void kpqRecoveryRecheck();  // the same, for a recovery that has been put off because of them
