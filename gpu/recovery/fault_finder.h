// Finds the work that caused a fault or a hang. Only for the recovery thread.
#pragma once
#include "gpu/protocol/recovery.h"

// Returns whether the GPU hangs. While some queues make progress, the stalled ones may be waiting for them, so the
// decision is postponed.
bool is_hang(GpuRecoveryRecord& info);

// Finds the work whose fault the GPU has reported; call before the GPU is restarted.
void record_fault_cause(GpuRecoveryRecord& info);
