// The 128 channels through which all work passes. Work is an entry of a channel and moves from one state to the next,
// in the file that is named beside it.
//
//   in the host's command ring
//   made          scan.cpp      background thread
//   accepted      accept.cpp    background thread
//   dispatched    pick.cpp      interrupt thread; now its stream runs, see streams/
//   retired       stamps.cpp    interrupt thread: its stamp is written
//   completed     complete.cpp  background thread: the entry is free again
//
// Entries of a channel never overtake each other in a state, so all that a channel knows is five places in its ring.
#pragma once
#include "gpu/protocol/channel.h"
#include "gpu/protocol/commands.h"
#include "gpu/work/channel_mask.h"
#include "kernel/threads/thread.h"

constexpr u32 next_entry(u32 index) { return (index + 1) % kGpuChannelEntries; }

struct Channel {
  u32 completed, retired, dispatched, accepted, made;  // the first entry that is not yet

  GpuChannelContext* context;  // null: the channel is free
  GpuEntry* entries;
  u32 data_master, level;
  u8 barriers;  // that the next entry to be made waits for

  u32 number() const;
  bool is_idle() const { return made == completed; }
  bool is_full() const { return next_entry(made) == completed; }
};
extern Channel kpqChannels[kGpuChannels];
inline u32 Channel::number() const { return static_cast<u32>(this - kpqChannels); }

struct ChannelSets {
  ChannelMask to_accept, to_dispatch, to_complete;  // they have entries that wait for it
  ChannelMask level[kGpuLevels], data_master[kDataMasters];

  ChannelMask of(u32 l, u32 d) const { return level[l] & data_master[d]; }

  // Entries begin in order, so a channel waits for one other at a time: for its next stamp, or for the host.
  ChannelMask waiting_for[kGpuChannels + 1];
};
extern ChannelSets kpqChannelSets;

// Pixel work goes first: it frees the memory that vertex work needs.
constexpr GpuDataMaster kDataMasterOrder[] = {kPixel, kVertex, kCompute};

// The interrupt thread runs whenever it wants, and then until it waits. So only the background thread has to protect
// itself, where it changes what both use.
using InterruptThreadOff = NoPreemption;

enum EntryState : u32 {
  kMade,
  kAccepted,
  kDispatched,
  kRetired,
  kFinished,  // its stamp waits for one before it
};
inline bool is_stamp_only(const GpuEntry& entry) { return *entry.command.get() == kStampOnly; }
