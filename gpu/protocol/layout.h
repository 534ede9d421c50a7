// Helpers for the records that the GPU firmware shares with its host. The records are packed, and most 64-bit fields
// are only aligned to four bytes. Ranges that the firmware neither reads nor writes are gaps, named after their offset.
#pragma once
#include "common/fields.h"

template <u64 from, u64 to>
using Padding = u8[to - from];

// A firmware address that the host has written. Use host_record() in gpu/memory/host_memory.h to access the record: it
// checks that the address is in the host's memory.
template <typename T>
struct [[gnu::packed]] GpuPointer {
  u64 address;

  explicit operator bool() const { return address; }
};

enum GpuDataMaster : u32 { kVertex, kPixel, kCompute, kDataMasterCount };
constexpr u32 kGpuInstanceCounts[kDataMasterCount] = {2, 3, 1};  // number of instances in the hardware
constexpr u32 kAllGpuInstancesMask = 7;  // a mask of instances 0 to 2, enough for each data master
// Number of priority levels; 0 is the most urgent. Work waits as long as a more urgent level has work for the same data
// master, without a time limit.
//
// Level 0 is only for short work that must not wait. With scheduling class 0, such work gets the whole GPU: it stops
// all less urgent work, also that of other data masters, which only continues when the urgent work is done. Time
// budgets (GpuTimeSlice) do not limit level 0. So if one context there always has work, others may never get any time.
constexpr u32 kGpuPriorityLevelCount = 4;
constexpr u32 kGpuSchedulingClassCount = 5;  // scheduling classes within a level; 0 is the most urgent
constexpr u32 kGpuChannelCount = 128, kNoGpuChannel = 128;
constexpr u32 kGpuChannelEntryCount = 128;
constexpr u32 kGpuTranslationContextCount = 256;

// Interrupts of the GPU. Those of data masters are defined for instance 0; the other instances use the next higher
// bits.
enum GpuInterrupt : u32 {
  kComputeWorkDone = 1 << 0,
  kPixelWorkDone = 1 << 4,
  kVertexWorkDone = 1 << 12,
  kVertexWorkPaused = 1 << 16,
  kVertexWorkOutOfMemory = 1 << 20,
  kPixelWorkStopped = 1 << 24,
  kPageFault = 1 << 30,
};

// Each piece of work has a stamp, which is written to memory when the work is done. It is higher than the previous
// stamp of the channel by kGpuStampStep, so the stamp also determines the work's entry in the channel.
constexpr u32 kGpuStampStep = 0x100;
constexpr u32 gpu_channel_entry(u32 stamp) { return stamp / kGpuStampStep % kGpuChannelEntryCount; }
