// Measures the time without work, for the host's statistics and for the choice of the GPU's performance.
#pragma once
#include "common/types.h"

// Call when work of this level begins, or with starts = 0 when the work in flight has changed. Work of the lowest level
// needs no higher performance, so the GPU counts as idle if there is no other work.
void kpqIdleAccounting(u32 starts, u32 level);

void kpqUsageTimersResume();     // call when the GPU was switched on, since there may already be work
void end_work(u32 data_master);  // call when work is completed: begins the idle time if no work is left
