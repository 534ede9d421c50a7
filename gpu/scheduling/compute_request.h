// Compute work can run for long without a pause. Where drawing that is more urgent waits, compute is parked until a
// regular check finds that nothing is held up any more.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include "gpu/work/channel.h"

// New drawing work has arrived. `outranked` is that of its GpuChannelContext.
void kpqComputePreempt(u32 data_master, u64 outranked, u32 level);
void request_compute(const Channel& channel);  // new compute work
void serve_compute_request();
