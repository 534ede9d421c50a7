// Who has to be recovered from. Recovery thread.
#pragma once
#include "gpu/protocol/recovery.h"

// Queues that stand still may wait for others that don't, and are left alone for now. False: nothing is to be done yet.
bool is_hang(GpuRecovery& info);

void find_fault(GpuRecovery& info);  // whose fault the GPU has reported, while it still knows
