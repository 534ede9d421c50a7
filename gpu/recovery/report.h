// What the host is told of a recovery that it has not asked for: all work on the GPU, and which of it is to blame.
#pragma once
#include "gpu/protocol/recovery.h"

void report_recovery(const GpuRecovery& info);
