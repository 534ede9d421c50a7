// Stops running work for more urgent work.
#pragma once
#include "gpu/work/channel.h"

enum StopReason : u32 {
  kMostUrgentWorkWaiting = 3,
  kForced = 4,
  kParked = 5,
  kComputeWorkPreempted = 6,
  kMoreUrgentWorkWaiting = 7,
  kTimeSliceEnded = 9,
};

// Stops the work on the instances in the bit mask `instances`. If `context` is not null, only stops work of this
// context.
void kpqDataMasterStop(u32 data_master, u32 instances, const GpuChannelContext* context, u32 reason);

// Stop work like kpqDataMasterStop, unless the host has disabled stopping this data master. kpqDataMasterStopAll stops
// all instances.
void kpqDataMasterStopLocked(u32 data_master, const GpuChannelContext* context, u32 instances, u32 reason);
void kpqDataMasterStopAll(u32 data_master, const GpuChannelContext* context, u32 reason);

// Call when the GPU has stopped the entry's work: stores how long that took. If the host has enabled this for the data
// master, also counts it in the histogram.
void record_stopping_time(u32 data_master, const Entry& entry);

// Call when a channel has new work for a data master: stops less urgent work. If `allow` is false, only new work of the
// most urgent kind stops other work.
void kpqPreemptLower(bool allow, const Channel& channel, u32 data_master);
