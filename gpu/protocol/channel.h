// A channel: a host's queue of commands, as the firmware runs it.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuCommandRing {
  u32 read;  // commands before it are done
  Gap<0x4, 0x30> gap_4;
  u32 write;  // as the firmware last heard it; the host keeps its own
  Gap<0x34, 0x50> gap_34;
  u32 size;  // commands
};
static_assert(offsetof(GpuCommandRing, write) == 0x30 && offsetof(GpuCommandRing, size) == 0x50 &&
              sizeof(GpuCommandRing) == 0x54);

// What a context has used of the GPU's time. Contexts with the same group identifier share their group's budget.
struct [[gnu::packed]] GpuTimeSlice {
  static constexpr u8 kNone = 0xFF;
  static constexpr s8 kCountdown = 4;  // passes of the scheduler until an idle context loses its place

  u8 group;  // kNone: not yet known to the scheduler
  u8 place;
  s8 countdown;
  u8 level, weight;
  u8 is_new;  // 1, unless the scheduler has set the budget
  u32 budget, used;
  u64 channels[2];
  u8 mark;  // kNone
  u8 unused;
};
static_assert(sizeof(GpuTimeSlice) == 0x20);

// Targets of a context in the order of their sequence numbers.
struct [[gnu::packed]] GpuTargetList {
  GpuPointer<struct GpuTarget> first;
  u64 last_link;  // the last target's `next`
  u32 release_all;
};
static_assert(sizeof(GpuTargetList) == 0x14);

struct [[gnu::packed]] GpuChannelContext {
  static constexpr u32 kUnbound = 0xFFFF'FFFF;

  GpuPointer<GpuCommandRing> ring;
  GpuPointer<u64> commands;  // addresses, `ring->size` of them
  GpuPointer<GpuTargetList> targets;
  u64 entries;  // room for 128 notes of 72 bytes about commands; the firmware keeps them elsewhere
  u32 scanned;  // how far the firmware has read the ring
  Gap<0x24, 0x28> gap_24;
  u32 write;
  u32 channel;  // kUnbound while it has none
  u32 level;
  Gap<0x34, 0x38> gap_34;
  u64 outranked;             // of the four 16-bit counters of work in flight, those of lower levels
  u32 runs_aside;            // 1: beside other work, which is not stopped for it
  u32 uses_usual_instances;  // 1: even so; or those that are kept for it
  u32 scheduling_class;      // 0 to 4; 0 outranks the others of the same level
  Gap<0x4C, 0x50> gap_4c;
  u32 group;  // an identifier of the host's choice
  Gap<0x54, 0x60> gap_54;
  u32 busy;
  Gap<0x64, 0x84> gap_64;
  u32 submitted;
  Gap<0x88, 0x8C> gap_88;
  u32 unacknowledged;
  Gap<0x90, 0x98> gap_90;
  u32 accepted;
  u32 run_time;  // milliseconds
  GpuPointer<GpuTimeSlice> time_slice;
};
static_assert(offsetof(GpuChannelContext, outranked) == 0x38 && offsetof(GpuChannelContext, group) == 0x50 &&
              offsetof(GpuChannelContext, busy) == 0x60 && offsetof(GpuChannelContext, submitted) == 0x84 &&
              offsetof(GpuChannelContext, unacknowledged) == 0x8C &&
              offsetof(GpuChannelContext, accepted) == 0x98 && sizeof(GpuChannelContext) == 0xA8);
