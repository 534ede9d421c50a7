// What everybody has to know of a recovery while it goes on.
#pragma once
#include "common/types.h"

extern volatile u32 kpqRecoveryFlag;  // the GPU may not answer any more: waits for it end
extern volatile u32 kpqHoldFlag;      // no new work begins

void kpqRecoveryRecheck();  // queues that were suspected and have nothing on the GPU any more are not
