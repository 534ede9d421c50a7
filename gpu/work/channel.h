// The 128 channels through which all work passes. Work is an entry of a channel and moves from one state to the next,
// in the file that is named beside it.
//
//   in the host's command ring; the host has rung, which requests/doorbell.cpp hears
//                 intake.cpp    background thread: takes what the host has written since
//   made          scan.cpp      background thread
//   accepted      accept.cpp    background thread; the interrupt thread hears of it
//   dispatched    dispatch.cpp  interrupt thread: the one that pick.cpp finds. Now its stream runs, see streams/: it
//                               starts the GPU, and goes on when that interrupts
//   stopped       retire.cpp    interrupt thread: more urgent work was in a hurry; picked before new work
//   retired       stamps.cpp    interrupt thread: its stamp is written
//   completed     complete.cpp  background thread: the entry is free again
//
// Entries of a channel are made, accepted, first dispatched, retired and completed in order, so all that a channel knows
// is five places in its ring.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/work/channel_mask.h"
#include "gpu/work/entry.h"
#include "kernel/threads/lock.h"

// Channels, entries and data masters belong to whoever has this lock, and so do the GPU's registers where several
// accesses belong together. The interrupt thread has it while it serves its events; others take it for a few steps, and
// post events when they have given it back. What is declared in this folder wants its caller to have it, unless it says
// otherwise.
extern _ksq_lock kpqWorkStateLock;

constexpr u32 next_entry(u32 index) { return (index + 1) % kGpuChannelEntries; }

// A context's ring, as it was when it got its channel.
struct CommandRing {
  GpuCommandRing* control = nullptr;
  const GpuPointer<u32>* commands = nullptr;
  u32 size = 0;
};

struct alignas(128) Channel {  // they are found by their number all the time, and the reverse
  u32 completed, retired, dispatched, accepted, made;  // the first entry that is not yet

  GpuChannelContext* context;  // null: the channel is free
  TimeSlice* time_slice;       // null: its context had to give it up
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
extern bool kpqChannelIsAwaited;  // work of a context is left in the host's ring until another one has ended

// Pixel work goes first: it frees the memory that vertex work needs.
constexpr GpuDataMaster kDataMasterOrder[] = {kPixel, kVertex, kCompute};
