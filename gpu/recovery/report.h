// Reports a recovery that the host has not requested: all work on the GPU, and the work that caused it.
#pragma once
#include "gpu/protocol/recovery.h"

void report_recovery(const GpuRecoveryRecord& info);
