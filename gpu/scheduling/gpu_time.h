// How long the GPU is busy for each context. The GPU counts it for each instance, from one reading to the next; the host
// gets it in a counter that the running work names, and the scheduler in the work's time slice.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include "gpu/protocol/streams.h"

void kpqCollectCounters(u32 data_master, u32 instances);
u64 take_busy_time(u32 data_master);  // of all its instances, since it was last taken

void begin_usage(u32 data_master, u32 instance, GpuPointer<u64> counter);
void kpqAccountDataMaster(u32 data_master, u32 instance, GpuChannelContext* context);  // the work ends there
void forget_usages();  // the host has given up all work, and its counters

// Work that still runs. Whether its context has used more than its share, and has to make way for others.
bool account_running(u32 data_master, u32 instance, GpuChannelContext& context);
