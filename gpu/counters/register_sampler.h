// Samples of the registers that the host has listed, in a ring of the host's: where work begins and ends, and regularly.
// Called by any thread; a sample has kpqWorkStateLock.
#pragma once
#include "gpu/memory/init_data.h"

// GpuSharedTable::counter_flags, and of counter_groups the one that is sampled with work.
enum CounterFlag : u32 { kWithUnits = 1 << 0, kWithSamples = 1 << 1 };
constexpr u32 kSampledWithWork = 1 << 1;

inline bool samples_work() {
  return kpqSharedTable->counters_enabled && kpqSharedTable->counter_groups & kSampledWithWork;
}

enum SampleSource : u32 { kWorkBegins = 1, kWorkEnds };
constexpr u32 kPeriodic = 3;  // mode; others are the data master
void kpqRegisterSampleTake(u32 source, u32 mode, u32 tag, u32 argument, u32 identifier, const void* work);

void take_unit_sample(u32 sequence);  // only what the units have counted

void begin_sampling();  // the GPU's counters begin anew
