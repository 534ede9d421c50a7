// Records that vertex and pixel work share: the targets that they draw into, and the memory that passes data between
// them.
#pragma once
#include "gpu/protocol/layout.h"

struct [[gnu::packed]] GpuCompletionSlots {
  u32 used;      // a bit for each slot in use
  u64 slots[4];  // addresses of GpuCompletion records
};
static_assert(sizeof(GpuCompletionSlots) == 0x24);

// The memory that work draws or computes into (gpu/work/targets.h). The record determines when the host is notified
// about the work.
//
// The targets of a list are released in the order of their sequence numbers, so an incomplete target delays the
// notifications of all later ones. If the host does not submit all commands that it has counted in `*stamp_word`, for
// example because an application has ended, it must lower this number and then submit a GpuStampCommand. It must not
// free a target and the commands of its work while `is_listed` is set.
//
// After a recovery that the host has requested, the host must reset each listed target before it uses the target again:
// `commands` to `*stamp_word`, and `uses`, `access`, `completions` and `is_listed` to 0.
struct [[gnu::packed]] GpuWorkTarget {
  GpuPointer<u32> stamp_word;
  u32 sequence;
  // Number of completed commands. The target is complete when this number reaches `*stamp_word`, the number of commands
  // that the host has submitted for the target.
  u32 commands;
  u32 limit;  // the host is notified when an element of `uses` reaches this number
  u32 uses[kDataMasterCount], access, translation_context;
  GpuCompletionSlots completions[kDataMasterCount];
  u32 is_listed;
  GpuPointer<GpuWorkTarget> next;
  u64 link;  // address of the field that points to this target: `next` or GpuWorkTargetList::first
};
static_assert(sizeof(GpuWorkTarget) == 0xA8);

// Memory for vertex data until pixel work has read it. The GPU's buffer manager allocates it in pages of 4 KB.
//
// Before the host frees this record, it must wait until `hardware_slot` is kNone. To reach this state, each piece of
// vertex work that used the buffer needs its pixel work, which the host may skip (GpuFragmentStartCommand::is_skipped).
// After a recovery that the host has requested, the firmware uses no buffer any more, but leaves `hardware_slot` as it
// is. So the host must not wait for it then.
//
// The buffer must have pages before vertex work uses it. Without any, partial renders repeat endlessly, and no recovery
// ends the work.
struct [[gnu::packed]] GpuParameterBuffer {
  static constexpr s32 kNone = -1;

  u32 rendered;       // how many times pixel work has finished with the buffer
  u32 host_word;      // the host's own value; events about the buffer contain it
  s32 id;             // 0 to 126
  s32 hardware_slot;  // kNone if the buffer has no slot
  Padding<0x10, 0x14> gap_10;
  u32 filled;   // how many times vertex work has filled the buffer
  u32 filling;  // how many pieces of vertex work are filling it now
  u32 needs_rebuild;
  u64 page_list;       // a GPU address
  u32 page_list_size;  // in bytes
  u32 pages;
  u32 blocks;  // number of blocks in the ring
  u32 blocks_taken, first_block;
  u64 block_ring;  // GPU address of a ring of GpuParameterBufferBlock records
  GpuPointer<struct GpuMemoryBlockRing> block_control;
  Padding<0x4C, 0x50> gap_4c;
  // The buffer manager's state when it was last read: the indices in the page list for taking the next page and for
  // returning one, and whether no page is free.
  u32 next_taken, next_returned, is_used_up;
  u32 chunk;  // size of a chunk (see GpuParameterBufferBlock) in bytes: 16 to 128 KB
  u32 pages_in_use;
  Padding<0x64, 0x68> gap_64;
  // Number of the buffer's uses that the host has issued so far. The firmware releases the buffer when `rendered`
  // reaches this number.
  GpuPointer<u32> issued;
  u32 partial_render_sequence, partial_renders_begun, partial_renders_done, partial_renders_resumed;
  Padding<0x80, 0x98> gap_80;
};
static_assert(offsetof(GpuParameterBuffer, id) == 0x8 && offsetof(GpuParameterBuffer, filled) == 0x14 &&
              offsetof(GpuParameterBuffer, next_taken) == 0x50 &&
              offsetof(GpuParameterBuffer, issued) == 0x68 && sizeof(GpuParameterBuffer) == 0x98);

struct [[gnu::packed]] GpuMemoryBlockRing {
  Padding<0x0, 0x4> gap_0;
  u32 write;
};
static_assert(offsetof(GpuMemoryBlockRing, write) == 0x4 && sizeof(GpuMemoryBlockRing) == 0x8);

// 128 KB of memory for a parameter buffer, divided into chunks. `chunks` contains the number of each chunk's first
// page.
struct [[gnu::packed]] GpuParameterBufferBlock {
  u32 chunks[8];
};
static_assert(sizeof(GpuParameterBufferBlock) == 0x20);

// Statistics of a buffer's use.
struct [[gnu::packed]] GpuBufferStatistics {
  // Number of pages that the largest frame has needed, also if it was rendered in parts. If a recovery has lost a frame
  // after its first part, one part is counted twice.
  u32 max_used;
  // Highest value of GpuParameterBuffer::pages_in_use when a frame was completed. This is usually 0, since the frame
  // has returned its own pages by then.
  u32 max_pages;
  u32 resumed, grown;
  Padding<0x10, 0x20> gap_10;
  u32 reset_requested;
};
static_assert(offsetof(GpuBufferStatistics, reset_requested) == 0x20 && sizeof(GpuBufferStatistics) == 0x24);

// Registers of vertex work that pixel work continues with. They are named after their offset.
//
// The firmware uses this record until GpuCommandRing::read has passed the pixel work, which is later than the work's
// stamp. If the next frame's vertex work uses the record earlier, GpuBufferStatistics::max_used is wrong.
struct [[gnu::packed]] GpuGeometryState {
  u64 value_14530;
  u64 value_14580;
  u64 value_17200;
  Padding<0x18, 0x30> gap_18;
  u64 value_17260;
  Padding<0x38, 0x50> gap_38;
  u64 value_172b0;
  u64 value_172c0;
  u64 value_172d0;
  u64 value_172a0;
  Padding<0x70, 0xA0> gap_70;
  u64 value_14560;
  Padding<0xA8, 0xB0> gap_a8;
  u64 value_145f8;
  u32 is_aborted;
  GpuPointer<GpuBufferStatistics> use;
  u32 pages;
};
static_assert(offsetof(GpuGeometryState, value_17260) == 0x30 &&
              offsetof(GpuGeometryState, value_172b0) == 0x50 &&
              offsetof(GpuGeometryState, value_14560) == 0xA0 &&
              offsetof(GpuGeometryState, value_145f8) == 0xB0 && sizeof(GpuGeometryState) == 0xC8);

// The state of stopped work, until it continues. Before the host uses one of these records for new work, it must set
// `is_stored` to 0, since the firmware leaves it set. Otherwise, the GPU resumes old work instead of starting the new.
struct [[gnu::packed]] GpuStoredVertexWork {
  u32 is_stored;
  Padding<0x4, 0x24> gap_4;
  u64 value_14c20, value_14c38, value_14c30;
  Padding<0x3C, 0x44> gap_3c;
  u64 value_172e0;
  Padding<0x4C, 0x64> gap_4c;
  u64 value_17360;
  Padding<0x6C, 0x84> gap_6c;
  u64 value_173e0;
};
static_assert(offsetof(GpuStoredVertexWork, value_14c20) == 0x24 &&
              offsetof(GpuStoredVertexWork, value_172e0) == 0x44 &&
              offsetof(GpuStoredVertexWork, value_17360) == 0x64 &&
              offsetof(GpuStoredVertexWork, value_173e0) == 0x84 && sizeof(GpuStoredVertexWork) == 0x8C);

struct [[gnu::packed]] GpuStoredPixelWork {
  u32 is_stored;
  u64 value_16300, value_16308;
  Padding<0x14, 0x108> gap_14;
  u64 value_14660, value_14618;
};
static_assert(offsetof(GpuStoredPixelWork, value_14660) == 0x108 && sizeof(GpuStoredPixelWork) == 0x118);

struct [[gnu::packed]] GpuStoredComputeWork {
  u32 is_stored;
};
static_assert(sizeof(GpuStoredComputeWork) == 0x4);
