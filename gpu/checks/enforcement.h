// What the regular check does so that everybody gets his turn.
#pragma once
#include "common/types.h"

void enforce_time_slices();       // work whose context has used more than its share makes way for what waits
void limit_compute_time();        // compute work of the lowest level that does not stop is given up
void watch_compute_preemption();  // and if the GPU does not even do that, it has to be recovered
void force_stops();               // for tests

// Whether work of a data master has to make way: that of this level, or what runs.
enum ContextSwitch : u32 { kNothingWaits, kOthersWait, kMoreUrgentRuns };
ContextSwitch KPQASchedulerContextSwitchRequired(u32 data_master, u32 level);
