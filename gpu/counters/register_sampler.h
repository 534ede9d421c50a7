// Samples the registers that the host has listed, when work begins and ends, and regularly. Writes the samples to a
// ring in the host's memory. Any thread may call these functions; they take kpqWorkStateLock for each sample.
#pragma once
#include "gpu/memory/init_data.h"

// Bits of GpuSharedTable::counter_flags, and the bit of counter_groups that requests samples when work begins and ends.
enum CounterFlag : u32 { kSampleGpuUnitCounters = 1 << 0, kSampleByFirmware = 1 << 1 };
constexpr u32 kSampleAtWorkBoundariesBit = 1 << 1;

inline bool are_work_boundaries_sampled() {
  return kpqSharedTable->counters_enabled && kpqSharedTable->counter_groups & kSampleAtWorkBoundariesBit;
}

enum SampleSource : u32 { kWorkBegin = 1, kWorkEnd };
// `mode` of regular samples; for other samples, `mode` is the number of a data master.
constexpr u32 kPeriodicSampleMode = 3;
void kpqRegisterSampleTake(u32 source, u32 mode, u32 tag, u32 argument, u32 identifier, const void* work);

void sample_gpu_unit_counters(u32 sequence);  // contains only the counters of the GPU's units

void begin_sampling();  // call when the GPU's counters restart
