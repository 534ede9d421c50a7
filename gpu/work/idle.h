// Measures the time without work, for the host's statistics and for the choice of the GPU's performance.
#pragma once
#include "common/types.h"

// Call with starts = 1 when work of this priority level begins, and with starts = 0 after any other change of the work
// in flight. The GPU counts as idle while it only runs work of the lowest level, which needs no higher performance.
void kpqIdleAccounting(u32 starts, u32 level);

void kpqUsageTimersResume();  // call when the GPU was switched on, since there may already be work
void begin_idle_time_if_no_work(
    u32 data_master);  // call when work is completed: begins the idle time if no work is left
