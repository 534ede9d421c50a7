// The commands in a channel's ring: work for the data masters, and conditions for work to begin. Each command begins
// with its kind.
#pragma once
#include "gpu/protocol/layout.h"

enum GpuCommandKind : u32 {
  kVertexWork,
  kPixelWork,
  kStandalonePixelWork,  // does not depend on vertex work
  kComputeWork,
  kBarrier,
  kGrowParameterBuffer,
  kRebuildParameterBuffer,
  kStampCommand,
  kCommandKindCount,  // commands of other kinds are skipped
};

struct GpuWorkTarget;
struct GpuParameterBuffer;
struct GpuGeometryState;

// How the firmware reports that work is completed. All kinds of work contain this record, at different offsets.
struct [[gnu::packed]] GpuCompletion {
  // Receives the stamp when the work's GpuWorkTarget is released, i.e. when all work for this target is done. The host
  // is notified at that time.
  GpuPointer<u32> target_word;
  GpuPointer<u32> stamp_word;  // receives the stamps of a channel in order
  u32 stamp, channel;
  // 0 to 3: index in GpuCompletionSlots::slots of the target. If channels of the same data master share a target, each
  // needs its own slot: only the last completion in a slot is reported.
  u32 target_slot;
  u32 target_access;
  u32 tag;  // the host's value that identifies this work in events
};
static_assert(sizeof(GpuCompletion) == 0x24);

struct [[gnu::packed]] GpuVertexWork {
  u32 kind, translation_context;
  Padding<0x8, 0xC> gap_8;
  GpuPointer<GpuWorkTarget> target;
  s32 buffer_id;
  Padding<0x18, 0x1C> gap_18;
  GpuPointer<GpuParameterBuffer> buffer;
  GpuPointer<GpuGeometryState> geometry;
  Padding<0x2C, 0x45C> gap_2c;
  u64 scratch_address;  // a GPU address; recoveries clear this memory
  u64 scratch_size;
  GpuPointer<u8> stream;
  u32 stream_size;
  // The channel of pixel work that can do a partial render to free memory. While the vertex work waits for the partial
  // render, the GPU stays on, and one of its two instances is occupied. If both are occupied by frames whose pixel work
  // waits for other drawing, that drawing never begins, and nothing is drawn until the host requests a recovery. So the
  // host should let the vertex work wait for everything that the pixel work waits for.
  u32 partial_render_channel;
  Padding<0x47C, 0x47D> gap_47c;
  u8 partial_render_entry;  // gpu_channel_entry() of that pixel work's stamp
  Padding<0x47E, 0x534> gap_47e;
  u32 sample_argument, counter_limits[2];
  Padding<0x540, 0x548> gap_540;
  u32 partial_render_needs_permission;
  Padding<0x54C, 0x558> gap_54c;
  GpuCompletion completion;
  Padding<0x57C, 0x59C> gap_57c;
  u32 work_units;
  Padding<0x5A0, 0x5C4> gap_5a0;
  u64 stop_requested;  // time of the request to stop the work; after the stop: the time that stopping took
  Padding<0x5CC, 0x5D0> gap_5cc;
};
static_assert(offsetof(GpuVertexWork, target) == 0xC && offsetof(GpuVertexWork, buffer) == 0x1C &&
              offsetof(GpuVertexWork, scratch_address) == 0x45C &&
              offsetof(GpuVertexWork, partial_render_entry) == 0x47D &&
              offsetof(GpuVertexWork, sample_argument) == 0x534 &&
              offsetof(GpuVertexWork, partial_render_needs_permission) == 0x548 &&
              offsetof(GpuVertexWork, completion) == 0x558 && offsetof(GpuVertexWork, work_units) == 0x59C &&
              offsetof(GpuVertexWork, stop_requested) == 0x5C4 && sizeof(GpuVertexWork) == 0x5D0);

// `value_15368` and similar fields are values for partial renders, named after the offset of their GPU register. The
// numbers in other names are offsets in this record.
struct [[gnu::packed]] GpuPixelWork {
  u32 kind, translation_context;
  Padding<0x8, 0xC> gap_8;
  GpuPointer<u8> stream;
  u32 stream_size;
  GpuPointer<GpuWorkTarget> target;
  GpuPointer<GpuParameterBuffer> buffer;
  GpuPointer<GpuGeometryState> geometry;
  Padding<0x30, 0x638> gap_30;
  u64 value_15368, value_15370, value_15318;
  Padding<0x650, 0x658> gap_650;
  u64 word_658;  // only compared with 0, like word_688 and word_6a0
  Padding<0x660, 0x678> gap_660;
  u64 value_15330, value_153c8, word_688;
  Padding<0x690, 0x6A0> gap_690;
  u64 word_6a0, value_15340, value_153d8;
  Padding<0x6B8, 0x71C> gap_6b8;
  u64 value_15378, value_15380;
  Padding<0x72C, 0x734> gap_72c;
  u32 value_15308;
  Padding<0x738, 0x870> gap_738;
  // The firmware changes these three values. The host must set them to 0 for each new work.
  u32 partial_render_requested;
  u32 partial_renders;  // number of partial renders so far
  u32 acknowledgement_requested;
  Padding<0x87C, 0x880> gap_87c;
  u32 needs_acknowledgement;
  Padding<0x884, 0x88C> gap_884;
  u32 counter_limits[2];
  Padding<0x894, 0x898> gap_894;
  u32 loads_first, loads_last;
  Padding<0x8A0, 0x8A8> gap_8a0;
  GpuCompletion completion;
  Padding<0x8CC, 0x8EC> gap_8cc;
  u32 work_units;
  Padding<0x8F0, 0x914> gap_8f0;
  u64 stop_requested;
  Padding<0x91C, 0x920> gap_91c;
};
static_assert(offsetof(GpuPixelWork, stream) == 0xC && offsetof(GpuPixelWork, value_15368) == 0x638 &&
              offsetof(GpuPixelWork, word_658) == 0x658 && offsetof(GpuPixelWork, value_15330) == 0x678 &&
              offsetof(GpuPixelWork, word_6a0) == 0x6A0 && offsetof(GpuPixelWork, value_15378) == 0x71C &&
              offsetof(GpuPixelWork, value_15308) == 0x734 &&
              offsetof(GpuPixelWork, partial_render_requested) == 0x870 &&
              offsetof(GpuPixelWork, needs_acknowledgement) == 0x880 &&
              offsetof(GpuPixelWork, counter_limits) == 0x88C &&
              offsetof(GpuPixelWork, loads_first) == 0x898 && offsetof(GpuPixelWork, completion) == 0x8A8 &&
              offsetof(GpuPixelWork, work_units) == 0x8EC &&
              offsetof(GpuPixelWork, stop_requested) == 0x914 && sizeof(GpuPixelWork) == 0x920);

struct [[gnu::packed]] GpuStandalonePixelWork {
  u32 kind, translation_context;
  GpuPointer<GpuWorkTarget> target;
  Padding<0x10, 0x490> gap_10;
  GpuPointer<u8> stream;
  u32 stream_size;
  Padding<0x49C, 0x5B4> gap_49c;
  GpuCompletion completion;
  Padding<0x5D8, 0x600> gap_5d8;
  u32 counter_limits[2], work_units;
  Padding<0x60C, 0x634> gap_60c;
  u64 stop_requested;
  Padding<0x63C, 0x640> gap_63c;
};
static_assert(offsetof(GpuStandalonePixelWork, stream) == 0x490 &&
              offsetof(GpuStandalonePixelWork, completion) == 0x5B4 &&
              offsetof(GpuStandalonePixelWork, counter_limits) == 0x600 &&
              offsetof(GpuStandalonePixelWork, stop_requested) == 0x634 &&
              sizeof(GpuStandalonePixelWork) == 0x640);

struct [[gnu::packed]] GpuComputeWork {
  u32 kind;
  Padding<0x4, 0x8> gap_4;
  u32 translation_context;
  GpuPointer<GpuWorkTarget> target;
  Padding<0x14, 0x1E8> gap_14;
  GpuPointer<u8> stream;
  u32 stream_size;
  Padding<0x1F4, 0x264> gap_1f4;
  u32 counter_limits[2];
  Padding<0x26C, 0x26F> gap_26c;
  u8 scheduling;
  GpuCompletion completion;
  Padding<0x294, 0x298> gap_294;
  u32 work_units;
  Padding<0x29C, 0x2C0> gap_29c;
  u64 stop_requested;
};
static_assert(offsetof(GpuComputeWork, translation_context) == 0x8 &&
              offsetof(GpuComputeWork, stream) == 0x1E8 &&
              offsetof(GpuComputeWork, counter_limits) == 0x264 &&
              offsetof(GpuComputeWork, scheduling) == 0x26F &&
              offsetof(GpuComputeWork, work_units) == 0x298 &&
              offsetof(GpuComputeWork, stop_requested) == 0x2C0 && sizeof(GpuComputeWork) == 0x2C8);

// Delays the next work of this channel until the word has reached the value. If the host writes the word itself, it has
// to ring a doorbell (GpuDoorbell::kWork) after that. The firmware may read the word again until all barriers of that
// work are passed. If the host sets the word to a lower value before that, the work may never begin.
struct [[gnu::packed]] GpuBarrier {
  u32 kind;
  GpuPointer<u32> word;
  u32 value;
  u32 channel;  // only the low byte is used: the channel that writes the word, or kNoGpuChannel
  u32 stamp;    // the stamp of the work that waits
  Padding<0x18, 0x1C> gap_18;
  // 0: the work is accepted, but does not begin before the barrier is passed. Meanwhile, the GPU can be switched off.
  // While it is on, waiting work counts as load: it raises the GPU's speed, and GpuUsageStatistic reports it as busy.
  // 1: the work is not accepted before the barrier is passed. This is only for short waits, since the GPU stays on.
  //
  // Work only preempts less urgent work when it is accepted. So urgent compute work that waits for a frame should use
  // 1: with 0, it can begin more than 10 ms late while less urgent compute work is running.
  u32 late;
};
static_assert(offsetof(GpuBarrier, late) == 0x1C && sizeof(GpuBarrier) == 0x20);

// Adds memory to the parameter buffer in which this channel's next work stores its vertex data.
struct [[gnu::packed]] GpuGrowParameterBufferCommand {
  u32 kind, translation_context;
  s32 buffer_id;
  GpuPointer<GpuParameterBuffer> buffer;
  u32 stamp;  // the stamp of the next work
};
static_assert(sizeof(GpuGrowParameterBufferCommand) == 0x18);

// Rebuilds the page list of the next work's parameter buffer. If `grow_only` is set, only adds memory.
//
// Before a rebuild, the host must wait until all earlier vertex work in this buffer and its pixel work have ended.
// Otherwise, the GPU uses pages twice. If the host sets GpuParameterBuffer::needs_rebuild instead, the firmware waits.
struct [[gnu::packed]] GpuRebuildParameterBufferCommand {
  u32 kind, translation_context;
  s32 buffer_id;
  u32 first_block, grow_only;
  GpuPointer<GpuParameterBuffer> buffer;
  u32 stamp;
};
static_assert(sizeof(GpuRebuildParameterBufferCommand) == 0x20);

// An entry that passes through the queue like work, but only writes its stamp.
struct [[gnu::packed]] GpuStampCommand {
  u32 kind;
  Padding<0x4, 0x8> gap_4;
  u32 data_master;
  GpuCompletion completion;
};
static_assert(offsetof(GpuStampCommand, data_master) == 0x8 && sizeof(GpuStampCommand) == 0x30);

// The offsets of the fields that the kinds of work have in common. 0: this kind of command has no such field.
struct GpuWorkFieldOffsets {
  u32 size, completion, stream, target, translation_context, stop_requested, counter_limits;
};
constexpr GpuWorkFieldOffsets kGpuWorkFieldOffsets[kCommandKindCount] = {
    {sizeof(GpuVertexWork), offsetof(GpuVertexWork, completion), offsetof(GpuVertexWork, stream),
     offsetof(GpuVertexWork, target), offsetof(GpuVertexWork, translation_context),
     offsetof(GpuVertexWork, stop_requested), offsetof(GpuVertexWork, counter_limits)},
    {sizeof(GpuPixelWork), offsetof(GpuPixelWork, completion), offsetof(GpuPixelWork, stream),
     offsetof(GpuPixelWork, target), offsetof(GpuPixelWork, translation_context),
     offsetof(GpuPixelWork, stop_requested), offsetof(GpuPixelWork, counter_limits)},
    {sizeof(GpuStandalonePixelWork), offsetof(GpuStandalonePixelWork, completion),
     offsetof(GpuStandalonePixelWork, stream), offsetof(GpuStandalonePixelWork, target),
     offsetof(GpuStandalonePixelWork, translation_context), offsetof(GpuStandalonePixelWork, stop_requested),
     offsetof(GpuStandalonePixelWork, counter_limits)},
    {sizeof(GpuComputeWork), offsetof(GpuComputeWork, completion), offsetof(GpuComputeWork, stream),
     offsetof(GpuComputeWork, target), offsetof(GpuComputeWork, translation_context),
     offsetof(GpuComputeWork, stop_requested), offsetof(GpuComputeWork, counter_limits)},
    {.size = sizeof(GpuBarrier)},
    {.size = sizeof(GpuGrowParameterBufferCommand)},
    {.size = sizeof(GpuRebuildParameterBufferCommand)},
    {.size = sizeof(GpuStampCommand), .completion = offsetof(GpuStampCommand, completion)},
};
