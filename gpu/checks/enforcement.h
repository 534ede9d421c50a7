// Regular checks that keep work from occupying the GPU for too long.
#pragma once
#include "common/types.h"

void enforce_time_slices();  // stops work whose context has exceeded its time slice if other work is waiting
// Forces compute work of the lowest priority level to stop if it ignores a request to stop for too long. The host must
// acknowledge this before more work of the context is completed.
void limit_compute_time();
// Starts a recovery if the GPU does not carry out a request to stop compute work.
void watch_compute_preemption();
void force_stops();  // stops work regularly, for tests

// Returns whether running work of a data master should be stopped: because other work of this level is waiting, or
// because more urgent work runs.
enum ContextSwitch : u32 { kNothingWaits, kOthersWait, kMoreUrgentRuns };
ContextSwitch KPQASchedulerContextSwitchRequired(u32 data_master, u32 level);
