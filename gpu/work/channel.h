// The 128 channels through which all work passes. A piece of work is an entry of a channel and goes through these states:
//
//   state       | entered in            | thread     | meaning
//   made        | dispatch/scan.cpp     | background | taken from the host's command ring
//   accepted    | dispatch/accept.cpp   | background | may run, and counts as work in flight
//   dispatched  | dispatch/pick.cpp     | interrupt  | its stream runs (streams/): it starts the GPU, and continues after
//               |                       |            | the GPU's interrupt
//   stopped     | scheduling/retire.cpp | interrupt  | makes way for more urgent work; continues before new work begins
//   retired     | work/stamps.cpp       | interrupt  | its stamp is written
//   completed   | dispatch/complete.cpp | background | the entry is free again
//
// The entries of a channel are made, accepted, first dispatched, retired and completed in order. So five indices describe
// the state of all entries.
//
// The caller of everything that this folder declares holds kpqWorkStateLock, unless the declaration says otherwise.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/threads/work_state_lock.h"
#include "gpu/work/channel_mask.h"
#include "gpu/work/entry.h"

constexpr u32 next_entry(u32 index) { return (index + 1) % kGpuChannelEntries; }

// A context's ring, as it was when it got its channel.
struct CommandRing {
  GpuCommandRing* control = nullptr;
  const GpuPointer<u32>* commands = nullptr;
  u32 size = 0;
};

struct alignas(128) Channel {  // they are found by their number all the time, and the reverse
  u32 completed, retired, dispatched, accepted, made;  // the first entry that is not yet

  GpuChannelContext* context;    // null: the channel is free
  struct TimeSlice* time_slice;  // null: its context had to give it up
  CommandRing ring;
  Entry* entries;
  u32 data_master, level, scheduling_class;
  u32 instances;      // of its data master, that it may still use
  u32 being_stopped;  // entries
  u64 attachment;     // of the next entry to be made, like the barriers before it
  u16 barriers;
  bool has_late_barriers;

  u32 number() const;
  // What was told of the next entry belongs to it, though that may come later.
  bool is_idle() const { return made == completed && !barriers && !attachment; }
  bool is_full() const { return next_entry(made) == completed; }
  bool is_most_urgent() const { return !level && !scheduling_class; }
};
extern Channel kpqChannels[kGpuChannels];
inline u32 Channel::number() const { return static_cast<u32>(this - kpqChannels); }

struct ChannelSets {
  ChannelMask to_accept, to_dispatch, to_resume, to_complete;  // they have entries that wait for it
  ChannelMask held_up;                                         // they have to wait for work of others
  ChannelMask in_flight;                                       // they have dispatched ones
  ChannelMask level[kGpuLevels], data_master[kDataMasters], most_urgent;

  ChannelMask of(u32 l, u32 d) const { return level[l] & data_master[d]; }

  // Entries begin in order, so a channel waits for one other at a time: for its next stamp, or for the host.
  ChannelMask waiting_for[kGpuChannels + 1];
};
extern ChannelSets kpqChannelSets;

// Pixel work goes first: it frees the memory that vertex work needs.
constexpr GpuDataMaster kDataMasterOrder[] = {kPixel, kVertex, kCompute};
