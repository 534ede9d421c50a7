// The current state of each data master. The firmware writes it, and the host may read it.
#pragma once
#include "gpu/protocol/layout.h"

// Shows whether a queue makes progress.
struct [[gnu::packed]] GpuQueueProgress {
  enum State : u32 { kProgressing, kStalled, kHung };

  u32 state, passes, unchanged;
  u64 checked;  // the time of the last check
  u32 unused;
};
static_assert(sizeof(GpuQueueProgress) == 0x18);

struct [[gnu::packed]] GpuVertexInstance {
  enum State : u32 { kIdle, kRunning, kLost };  // kLost: the GPU was restarted and has lost the work
  enum SubState : u32 { kNormal, kOutOfMemory, kPausedForMemory, kPartialRendering = 4, kDiscarded };

  u32 stop_reason, state, sub_state;
  u64 context;
  u32 rendered;  // the last value of GpuParameterBuffer::rendered that the firmware has seen
};
static_assert(sizeof(GpuVertexInstance) == 0x18);

struct [[gnu::packed]] GpuVertexMasterState {
  u32 completed;
  GpuVertexInstance instances[2];
  Padding<0x34, 0x64> gap_34;
  // State of the request to the host for a partial render, a GpuPartialRenderAnswer::Answer.
  u32 partial_render;
  Padding<0x68, 0x6C> gap_68;
  GpuQueueProgress progress[2];
};
static_assert(offsetof(GpuVertexMasterState, partial_render) == 0x64 &&
              offsetof(GpuVertexMasterState, progress) == 0x6C && sizeof(GpuVertexMasterState) == 0x9C);

struct [[gnu::packed]] GpuPixelInstance {
  enum Kind : u32 { kIdle, kWithGeometry, kWithoutVertexWork, kPartialRender, kDiscarded };

  u32 stop_reason;
  u32 is_stopping;
  Padding<0x8, 0x10> gap_8;
  u32 is_skipped;
  Padding<0x14, 0x18> gap_14;
  u32 kind;  // kind of the running work, or kIdle
  u64 context;
  u32 unused;
};
static_assert(offsetof(GpuPixelInstance, is_skipped) == 0x10 && offsetof(GpuPixelInstance, kind) == 0x18 &&
              sizeof(GpuPixelInstance) == 0x28);

struct [[gnu::packed]] GpuPartialRenders {
  u32 requested, handed_over;
  Padding<0x8, 0x10> gap_8;
  u32 channel;
  Padding<0x14, 0x18> gap_14;
};
static_assert(offsetof(GpuPartialRenders, channel) == 0x10 && sizeof(GpuPartialRenders) == 0x18);

struct [[gnu::packed]] GpuPixelMasterState {
  u32 completed, skipped;
  GpuPixelInstance instances[3];
  Padding<0x80, 0xF8> gap_80;
  GpuPartialRenders partial_renders[2];
  u32 rendering_parts;  // a bit for each instance that does a partial render
  GpuQueueProgress progress[4];
};
static_assert(offsetof(GpuPixelMasterState, partial_renders) == 0xF8 && sizeof(GpuPixelMasterState) == 0x18C);

struct [[gnu::packed]] GpuComputeInstance {
  enum State : u32 { kIdle, kRunning, kDiscarded = 3 };

  u32 stop_reason, slice_passes, stop_requested, state;
  u64 context;
  u32 stopping_passes;
  Padding<0x1C, 0x20> gap_1c;
};
static_assert(sizeof(GpuComputeInstance) == 0x20);

struct [[gnu::packed]] GpuComputeMasterState {
  GpuComputeInstance instance;
  Padding<0x20, 0xC4> gap_20;
  u32 completed;
  GpuQueueProgress progress[6];
  u32 clock_gate;
};
static_assert(offsetof(GpuComputeMasterState, completed) == 0xC4 && sizeof(GpuComputeMasterState) == 0x15C);
