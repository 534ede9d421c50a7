// The progress of a recovery of the GPU as all threads see it.
#pragma once
#include "common/types.h"

extern volatile u32 kpqRecoveryFlag;  // the GPU may not respond any more, so waiting for it ends at once
extern volatile u32 kpqHoldFlag;      // no new work begins

extern u32 kpqRecoveryState;         // a GpuRecovery::State
void set_recovery_state(u32 state);  // the host sees it, too

extern bool kpqRecoveryDropsWork;  // the host has given up all work
