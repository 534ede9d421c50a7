// The 128 channels through which all work passes. A piece of work is an entry of a channel and goes through these
// states:
//
//   state       | entered in            | thread     | meaning
//   created     | dispatch/scan.cpp     | background | taken from the host's command ring
//   accepted    | dispatch/accept.cpp   | background | may run, and counts as work in flight
//   dispatched  | dispatch/pick.cpp     | interrupt  | its stream runs (streams/): it starts the GPU, and continues after
//               |                       |            | the GPU's interrupt
//   stopped     | scheduling/retire.cpp | interrupt  | stopped for more urgent work; continues before new work begins
//   retired     | work/stamps.cpp       | interrupt  | its stamp is written
//   completed   | dispatch/complete.cpp | background | the entry is free again
//
// The entries of a channel are made, accepted, first dispatched, retired and completed in order. So five indices
// describe the state of all entries.
//
// The caller of everything that this folder declares holds kpqWorkStateLock, unless the declaration says otherwise.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/threads/work_state_lock.h"
#include "gpu/work/channel_mask.h"
#include "gpu/work/entry.h"

constexpr u32 next_entry(u32 index) { return (index + 1) % kGpuChannelEntryCount; }

// A context's command ring, as it was when the context got its channel.
struct CommandRing {
  GpuCommandRing* control = nullptr;
  const GpuPointer<u32>* commands = nullptr;
  u32 size = 0;
};

// Aligned so that its size is a power of two, which makes conversions between a channel's number and address fast.
struct alignas(128) Channel {
  // For each state, the index of the first entry that has not reached it.
  u32 completed, retired, dispatched, accepted, made;

  GpuChannelContext* context;    // null if the channel is free
  struct TimeSlice* time_slice;  // the context's slice; null if it was freed for another context
  CommandRing ring;
  Entry* entries;
  u32 data_master, level, scheduling_class;
  u32 instances;      // a mask of the data master's instances that may run the channel's next work
  u32 being_stopped;  // the number of entries that are being stopped
  // Address of the last GpuGrowParameterBufferCommand or GpuRebuildParameterBufferCommand before the next entry, or 0
  u64 attachment;
  u16 barriers;
  bool has_late_barriers;

  u32 number() const;
  // A channel with barriers or an attachment is not idle: they belong to its next entry, which may arrive later.
  bool is_idle() const { return made == completed && !barriers && !attachment; }
  bool is_full() const { return next_entry(made) == completed; }
  bool is_most_urgent() const { return !level && !scheduling_class; }
};
extern Channel kpqChannels[kGpuChannelCount];
inline u32 Channel::number() const { return static_cast<u32>(this - kpqChannels); }

struct ChannelSets {
  // Channels with entries that wait to be accepted, dispatched, resumed or completed.
  ChannelMask to_accept, to_dispatch, to_resume, to_complete;
  ChannelMask held_up;    // channels whose next entry has to wait for other work
  ChannelMask in_flight;  // channels with dispatched entries
  ChannelMask level[kGpuPriorityLevelCount], data_master[kDataMasterCount], most_urgent;

  ChannelMask of(u32 l, u32 d) const { return level[l] & data_master[d]; }

  // The channels that wait for a stamp of another channel, or for the host. Entries begin in order, so each channel
  // waits for only one other at a time.
  ChannelMask waiting_for[kGpuChannelCount + 1];
};
extern ChannelSets kpqChannelSets;

// The order in which data masters begin work. Pixel work is first, since it frees the memory that vertex work needs.
constexpr GpuDataMaster kDataMasterOrder[] = {kPixel, kVertex, kCompute};
