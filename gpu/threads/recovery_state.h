// The progress of a recovery of the GPU, for all threads.
#pragma once
#include "common/types.h"

extern volatile u32 kpqRecoveryFlag;  // the GPU may have stopped responding, so waits for it end at once
extern volatile u32 kpqHoldFlag;      // no new work may begin

extern u32 kpqRecoveryState;         // a GpuRecovery::State
void set_recovery_state(u32 state);  // also shows the state to the host

extern bool kpqRecoveryDropsWork;  // the host has requested the recovery and given up all submitted work
