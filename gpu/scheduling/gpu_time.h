// Measures how long the GPU is busy for each context. The GPU counts the busy time of each instance since the last
// reading. The firmware adds it to a counter of the host's that the running work specifies, and to the time slice of
// the work's context.
//
// Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/protocol/streams.h"

void kpqCollectCounters(u32 data_master, u32 instances);
u64 consume_busy_time(u32 data_master);  // returns the busy time of all instances since the last call

void start_counting_gpu_time(u32 data_master, u32 instance, GpuPointer<u64> counter);
// Call when the work ends.
void kpqAccountDataMaster(u32 data_master, u32 instance, GpuChannelContext* context);
void stop_counting_gpu_times();  // call when the host has discarded all work, since it may then free the counters

// Updates the time of running work. Returns whether its context has exceeded its budget and should be stopped for other
// work.
bool update_running_time_slice(u32 data_master, u32 instance, GpuChannelContext& context);
