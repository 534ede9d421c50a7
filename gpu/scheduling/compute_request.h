// Compute work can run for a long time without interruption. If more urgent vertex or pixel work has to wait, the
// compute data master is parked until no such work is waiting any more.
#pragma once
#include "gpu/work/channel.h"

// Callers of these two functions must hold kpqWorkStateLock.
// Call when new vertex or pixel work has arrived. `outranked` marks the priority levels that are less urgent than this
// work, see GpuChannelContext::outranked.
void kpqComputePreempt(u32 data_master, u64 outranked, u32 level);
void request_compute_time(const Channel& channel);  // call when new compute work has arrived

void serve_compute_request();  // lets compute work continue if no more urgent work is waiting
