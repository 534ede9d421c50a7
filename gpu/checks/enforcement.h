// Regular checks that keep work from occupying the GPU for too long.
#pragma once
#include "common/types.h"

void enforce_time_slices();  // if other work is waiting, stops work whose context has exceeded its time slice
// Forces compute work of the lowest priority level to stop if it ignores a request to stop for too long. The host must
// acknowledge this before more work of the context is completed.
void limit_compute_time();
// Starts a recovery if the GPU does not carry out a request to stop compute work.
void watch_compute_preemption();
void stop_work_periodically();  // stops work regularly, for tests

// Returns whether work of `level` that is running on a data master should be stopped: because other work of the same
// level is waiting, or because the data master also has more urgent work in flight.
enum ContextSwitchReason : u32 { kNothingWaiting, kOthersWaiting, kMoreUrgentWorkRunning };
ContextSwitchReason KPQASchedulerContextSwitchRequired(u32 data_master, u32 level);
