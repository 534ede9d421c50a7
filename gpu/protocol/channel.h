// A channel's records: the host's queue of commands, and what the firmware stores about it. To submit work, the host
//
// 1. writes a command (commands.h) with the channel's next stamp (kGpuStampStep),
// 2. adds the command's address to GpuChannelContext::commands,
// 3. adds a GpuWorkEntry with the new write index to the ring for the work's level and data master (rings.h),
// 4. sends a GpuDoorbell of the type kWork (init_data.h).
//
// Pixel work can begin while the previous work of its channel is still running, but only after all older work has
// ended. Pixel work behind a GpuStampCommand waits for all earlier work. So the host should use different channels for
// long and short work that is independent.
//
// When the last stamp of a channel's work is written, the host may use the channel for another queue, and another
// channel for the next work of this queue.
//
// Before the host frees the records of a closed queue, it must wait until the queue's last stamp is written, and then
// until GpuChannelContext::channel is kUnbound. If the queue's last commands are barriers, the host first has to add a
// GpuStampCommand behind them.
//
// Only the GpuTimeSlice stays in use after that: the firmware still writes to it. Before the host frees it, it must
// send a GpuReleaseTimeSliceCommand (device_control.h) and wait until GpuTimeSlice::slot is kNone.
//
// The firmware silently skips entries and commands that it cannot read. A wrong stamp or an invalid command stream
// stops it.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuCommandRing {
  // Index of the first command that is not done. The host may reuse the memory of earlier commands, but that of work
  // with a GpuWorkTarget only after the target's release: until then, the firmware reads the work's GpuCompletion.
  u32 read;
  Padding<0x4, 0x30> gap_4;
  u32 write;  // the last write index that the firmware has received; the host has its own copy
  Padding<0x34, 0x50> gap_34;
  u32 size;  // in commands
};
static_assert(offsetof(GpuCommandRing, write) == 0x30 && offsetof(GpuCommandRing, size) == 0x50 &&
              sizeof(GpuCommandRing) == 0x54);

// The GPU time that a context has used. Contexts with the same group identifier share one budget.
//
// The firmware divides the GPU's time among all groups that have a time slice, even if they are idle. Smaller budgets
// let contexts of the same priority level interrupt each other more often. So the host should also send a
// GpuReleaseTimeSliceCommand for a queue that stays open, but is not used for a long time. The queue gets a new time
// slice with its next work.
//
// Among contexts of the same priority level, the one with the lowest channel number comes first, until its budget is
// used. If more than about eight contexts always have long work, those with the highest numbers hardly get any time.
struct [[gnu::packed]] GpuTimeSlice {
  static constexpr u8 kNone = 0xFF;
  // An idle context loses its time slice after this number of scheduler passes if `is_new` is still 1. Otherwise, it
  // keeps the time slice until the host releases it, or another context needs its place.
  static constexpr s8 kMaxIdleSchedulerPasses = 4;

  u8 group;  // kNone until the scheduler has registered it
  u8 slot;
  s8 countdown;
  u8 level, weight;
  u8 is_new;  // 1 until a scheduler pass has set the budget, which it only does while the context has work
  u32 budget, used;
  u64 channels[2];
  u8 mark;  // set to kNone and never read
  u8 unused;
};
static_assert(sizeof(GpuTimeSlice) == 0x20);

// A list of the targets of a context's work: the memory that the work draws or computes into (gpu/work/targets.h). It
// is ordered by sequence numbers.
//
// A target is in one list only, and only work of contexts with that list releases it when it is complete. So if several
// contexts use the same target, for example for the vertex and the pixel work of a frame, the host must give them the
// same list. Otherwise, it may never be notified of their work.
struct [[gnu::packed]] GpuWorkTargetList {
  GpuPointer<struct GpuWorkTarget> first;
  u64 last_link;  // address of GpuWorkTarget::next of the last target
  u32 release_all;
};
static_assert(sizeof(GpuWorkTargetList) == 0x14);

struct [[gnu::packed]] GpuChannelContext {
  static constexpr u32 kUnbound = 0xFFFF'FFFF;

  GpuPointer<GpuCommandRing> ring;
  GpuPointer<u64> commands;  // addresses of `ring->size` commands
  GpuPointer<GpuWorkTargetList> targets;
  // Memory for 128 records of 72 bytes about commands; unused, since the firmware stores them elsewhere.
  u64 entries;
  u32 scanned;  // the firmware has read the ring up to this index
  Padding<0x24, 0x28> gap_24;
  u32 write;
  u32 channel;  // kUnbound if the context has no channel
  // The priority level. The firmware reads it when the context gets a channel. Before the host changes it and submits
  // work to the new level's ring, it must wait until `write` has the value of the last GpuWorkEntry. Otherwise, the
  // firmware can read the entries of both levels in the wrong order, and then stops because of a wrong stamp.
  //
  // Work of the lowest level, 3, does not raise the GPU's speed. While there is no other work, the GPU runs at its
  // lowest speed, unless the `scheduling_class` of some of the work is not 0.
  u32 level;
  Padding<0x34, 0x38> gap_34;
  // The levels that are less urgent than this context's level, as a mask for the result of
  // levels_with_work_in_flight(). That result has 16 bits for each level.
  u64 outranked;
  u32 runs_aside;  // 1: runs beside other work, which is not stopped for it
  // If runs_aside is 1: whether the work uses the data master's normal instances (1), or those reserved for work that
  // runs beside other work (0).
  u32 uses_usual_instances;
  u32 scheduling_class;  // 0 to 4; within a level, 0 is the most urgent
  Padding<0x4C, 0x50> gap_4c;
  u32 group;  // chosen by the host; contexts with the same value share GPU time
  Padding<0x54, 0x60> gap_54;
  u32 busy;
  Padding<0x64, 0x84> gap_64;
  u32 submitted;
  Padding<0x88, 0x8C> gap_88;
  u32 unacknowledged;
  Padding<0x90, 0x98> gap_90;
  u32 accepted;
  // Total time of this context's work on the GPU, in milliseconds. The firmware rounds down each time between the start
  // of work and its end or stop, so work that is shorter than a millisecond adds nothing.
  u32 run_time;
  GpuPointer<GpuTimeSlice> time_slice;  // required: without a time slice, the context's work never begins
};
static_assert(offsetof(GpuChannelContext, outranked) == 0x38 && offsetof(GpuChannelContext, group) == 0x50 &&
              offsetof(GpuChannelContext, busy) == 0x60 && offsetof(GpuChannelContext, submitted) == 0x84 &&
              offsetof(GpuChannelContext, unacknowledged) == 0x8C &&
              offsetof(GpuChannelContext, accepted) == 0x98 && sizeof(GpuChannelContext) == 0xA8);
