// What is counted of the time without work: for the host's figures, and for the choice of the GPU's performance.
#pragma once
#include "common/types.h"

// Work of this level begins, or (starts = 0) the work in flight has changed. Work of the lowest level is no reason to run
// faster: for the choice it counts as none.
void kpqIdleAccounting(u32 starts, u32 level);

void kpqUsageTimersResume();     // there may be work again
void end_work(u32 data_master);  // some is completed: was it the last?
