// Contexts share the GPU's time: those with the same group identifier share what their group gets. A context is known
// here from its first channel on, until it has had no work for some time or its place is needed. How much it may use and
// has used stands in its GpuTimeSlice.
//
// All of it belongs to whoever has kpqWorkStateLock.
#pragma once
#include "gpu/memory/host_memory.h"
#include "gpu/work/channel_mask.h"

struct TimeSlice {
  GpuPointer<GpuTimeSlice> address;  // 0: the place is free
  u32 group, weight;
  ChannelMask channels;

  GpuTimeSlice* record() const { return host_record(address); }  // null: the host has taken the memory away
};

struct Channel;
TimeSlice* join_time_slice(const Channel& channel, GpuTimeSlice& record);  // its context's
void leave_time_slice(const Channel& channel);

void kpqTimeSliceFree(TimeSlice& slice);
void kpqTimeSliceReset(bool full);  // or only what a power-up resets

void age_time_slices();  // now and then: the idle ones are forgotten, the others begin a new period
