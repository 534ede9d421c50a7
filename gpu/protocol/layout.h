// How the records are written down that the GPU firmware and its host share. They lie packed in memory, most 64-bit
// words at odd multiples of four. What the firmware neither reads nor writes is a gap, named after its offset.
#pragma once
#include "common/fields.h"

template <u64 from, u64 to>
using Gap = u8[to - from];

// A firmware address. The firmware asks host_record() in gpu/memory/host_memory.h what is there; the host only knows
// what it gave.
template <typename T>
struct [[gnu::packed]] GpuPointer {
  u64 address;

  explicit operator bool() const { return address; }
};

enum GpuDataMaster : u32 { kVertex, kPixel, kCompute, kDataMasters };
constexpr u32 kGpuInstances[kDataMasters] = {2, 3, 1};  // of the hardware
constexpr u32 kAllGpuInstances = 7;                     // of any data master, a bit each
constexpr u32 kGpuLevels = 4;                           // of priority, 0 is the highest
constexpr u32 kGpuClasses = 5;                          // within a level; 0 outranks the others
constexpr u32 kGpuChannels = 128, kGpuNoChannel = 128;
constexpr u32 kGpuChannelEntries = 128;
constexpr u32 kGpuTranslationContexts = 256;

// What a stamp's value says beyond its order: the place of its work in the channel. The next one's is higher by
// kGpuStampStep.
constexpr u32 kGpuStampStep = 0x100;
constexpr u32 gpu_entry_of(u32 stamp) { return stamp / kGpuStampStep % kGpuChannelEntries; }
