// The progress of a recovery of the GPU, for all threads.
#pragma once
#include "common/types.h"

// Set if the GPU may have stopped responding; code that waits for the GPU then stops waiting.
extern volatile u32 kpqRecoveryFlag;
extern volatile u32 kpqHoldFlag;  // no new work may begin

extern u32 kpqRecoveryState;         // a GpuRecoveryRecord::State
void set_recovery_state(u32 state);  // also shows the state to the host

extern bool kpqRecoveryDropsWork;  // the host has requested the recovery and discarded all submitted work
