// The host's commands for the firmware itself. They have their own ring. Each command has 48 bytes and begins with its
// kind.
#pragma once
#include "gpu/protocol/layout.h"

enum class GpuDeviceControl : u32 {
  kLoadTranslationContext = 3,
  kSetSampleRing = 4,
  kSetCounterSampleMode = 5,
  kStartCounterSampling = 6,
  kStopCounterSampling = 7,
  kSetRegisterList = 8,
  kSetCounterBuffers = 9,
  kSetCounterSelectors = 10,
  kStartCounters = 11,
  kStopCounters = 12,
  kAnswerPartialRender = 13,
  kAcknowledge = 14,
  kSetIdlePowerDown = 15,
  kWriteBackPowerTables = 16,
  kWakePowerThread = 17,
  kRequestPower = 18,
  kInitializeGpu = 20,
  kReleaseTimeSlice = 23,
  kSettingsChanged = 25,
  kMeasureStopLatency = 30,
};

// Sets the context's first page table (GpuStateArea::page_tables) on the GPU, which then discards all entries of the
// context's tables that it has cached.
struct [[gnu::packed]] GpuLoadTranslationContextCommand {
  u32 kind;
  s32 translation_context;
  Padding<0x8, 0x30> gap_8;
};
static_assert(sizeof(GpuLoadTranslationContextCommand) == 0x30);

struct [[gnu::packed]] GpuSetSampleRingCommand {
  u32 kind;
  u64 ring;
  u32 ring_size, reserved;
  u64 scratch;
  u32 scratch_size;
  Padding<0x20, 0x30> gap_20;
};
static_assert(sizeof(GpuSetSampleRingCommand) == 0x30);

struct [[gnu::packed]] GpuSetSampleModeCommand {
  // What the firmware writes to the sample ring. kGpuUnitCountersOnly: only the counters of the GPU's units. The other
  // modes differ in what happens at the end of the ring. kOverwrite: the oldest samples are overwritten. kStopWhenFull:
  // no more samples are written. kCircular: samples are only written where the host has read the old ones.
  enum RingMode : u8 { kGpuUnitCountersOnly = 1, kOverwrite, kStopWhenFull, kCircular };

  u32 kind, period;
  u8 ring_mode, groups, flags;
  Padding<0xB, 0x30> gap_b;
};
static_assert(sizeof(GpuSetSampleModeCommand) == 0x30);

// Sets the buffers that the GPU fills by itself. A recovery ends this sampling. To continue, the host must send this
// command again before kStartCounterSampling. Otherwise, the GPU only writes samples until it is next switched off.
struct [[gnu::packed]] GpuSetCounterBuffersCommand {
  u32 kind;
  u64 positions, buffers;
  u8 count, counter_set;
  u16 translation_context;
  Padding<0x18, 0x30> gap_18;
};
static_assert(sizeof(GpuSetCounterBuffersCommand) == 0x30);

struct [[gnu::packed]] GpuPartialRenderAnswer {
  enum Answer : u32 { kNoRequest, kRequested, kResume, kRender };

  u32 kind;
  // 1: the host has added memory to the buffer, and the vertex work continues. If there is no new memory, the firmware
  // soon sends the next request. 0: the firmware does a partial render to free memory.
  u32 is_granted;
  Padding<0x8, 0xC> gap_8;
  s32 translation_context;
  u32 tag, instance;
  Padding<0x18, 0x1C> gap_18;
  u64 token;
  Padding<0x24, 0x30> gap_24;
};
static_assert(offsetof(GpuPartialRenderAnswer, translation_context) == 0xC &&
              offsetof(GpuPartialRenderAnswer, token) == 0x1C && sizeof(GpuPartialRenderAnswer) == 0x30);

struct [[gnu::packed]] GpuAcknowledgement {
  u32 kind, data_master;
  Padding<0x8, 0xC> gap_8;
  GpuPointer<struct GpuChannelContext> context;
  u32 tag;
  Padding<0x18, 0x30> gap_18;
};
static_assert(offsetof(GpuAcknowledgement, context) == 0xC && sizeof(GpuAcknowledgement) == 0x30);

// Replaces GpuSettings::powers_down_when_idle, but only until the firmware copies the settings again (see GpuSettings).
// If `is_on` is 0, the firmware also switches the GPU on.
struct [[gnu::packed]] GpuSetIdlePowerDownCommand {
  u32 kind, is_on;
  Padding<0x8, 0x30> gap_8;
};
static_assert(sizeof(GpuSetIdlePowerDownCommand) == 0x30);

struct [[gnu::packed]] GpuInitializeCommand {
  u32 kind;
  u64 values[2];
  Padding<0x14, 0x30> gap_14;
};
static_assert(sizeof(GpuInitializeCommand) == 0x30);

// Releases the GpuTimeSlice of a closed queue, so that the host can free it.
struct [[gnu::packed]] GpuReleaseTimeSliceCommand {
  u32 kind;
  u8 group, slot;  // the current values of the GpuTimeSlice
  Padding<0x6, 0xC> gap_6;
  u64 time_slice;  // firmware address of the GpuTimeSlice
  Padding<0x14, 0x30> gap_14;
};
static_assert(offsetof(GpuReleaseTimeSliceCommand, time_slice) == 0xC &&
              sizeof(GpuReleaseTimeSliceCommand) == 0x30);

struct [[gnu::packed]] GpuMeasureStopLatencyCommand {
  enum Operation : u8 { kPublish = 1, kClear, kStartMeasurement, kStopMeasurement };

  u32 kind, index;
  Padding<0x8, 0xC> gap_8;
  u8 operation;
  Padding<0xD, 0x30> gap_d;
};
static_assert(offsetof(GpuMeasureStopLatencyCommand, operation) == 0xC &&
              sizeof(GpuMeasureStopLatencyCommand) == 0x30);
