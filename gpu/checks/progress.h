// Detects hangs. Each data master has registers that count while its work makes progress; they stop changing when the
// work hangs.
#pragma once
#include "common/types.h"

// Checks all queues whose check is due, stores the results in their GpuQueueProgress, and wakes the recovery thread if
// necessary.
void check_progress();

u64 last_activity_time();  // the last time at which any data master began or ended work
