// More urgent work stops what runs.
#pragma once
#include "gpu/work/channel.h"

enum StopReason : u32 {
  kMostUrgentWaits = 3,
  kForced = 4,
  kParked = 5,
  kComputeMakesWay = 6,
  kMoreUrgentWaits = 7,
  kSliceIsOver = 9,
};

// Asks instances of a data master to stop: those that run work of this context, or all (null).
void kpqDataMasterStop(u32 data_master, u32 instances, const GpuChannelContext* context, u32 reason);

// The same, unless the host wants that data master never to be stopped; the second one means all instances.
void kpqDataMasterStopLocked(u32 data_master, const GpuChannelContext* context, u32 instances, u32 reason);
void kpqDataMasterStopAll(u32 data_master, const GpuChannelContext* context, u32 reason);

// A channel has new work for a data master. If it is not of the most urgent kind, it stops others only if allowed.
void kpqPreemptLower(bool allow, const Channel& channel, u32 data_master);
