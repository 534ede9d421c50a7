// Distributes the GPU's time among contexts. Contexts with the same group identifier share their group's time. A
// context has a time slice from its first channel on, until it has been idle for some time or another context needs the
// slice. Its budget and use are in its GpuTimeSlice record.
//
// Callers must hold kpqWorkStateLock.
#pragma once
#include "gpu/memory/host_memory.h"
#include "gpu/work/channel_mask.h"

struct TimeSlice {
  GpuPointer<GpuTimeSlice> address;  // 0 if this slice is free
  u32 group, weight;
  ChannelMask channels;

  GpuTimeSlice* record() const { return host_record(address); }  // null if the host has removed the memory
};

struct Channel;
// Adds the channel to the time slice of its context.
TimeSlice* join_time_slice(const Channel& channel, GpuTimeSlice& record);
void leave_time_slice(const Channel& channel);

void kpqTimeSliceFree(TimeSlice& slice);
// `full`: also frees all slices. Otherwise, resets only what is necessary after the GPU was switched on.
void kpqTimeSliceReset(bool full);

// Call regularly: frees the slices of idle contexts, and begins a new period for the others.
void expire_time_slices();
