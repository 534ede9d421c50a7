// Registers that control the GPU's performance counters.
#pragma once
#include "gpu/hardware/gpu.h"

union SamplePeriod {
  static constexpr u32 offset = 0x10AD8;
  u64 word = 0;
  Field64<0, 31> period;
  Bit64<32> is_on;
  Field64<33, 44> long_counters;  // all ones: enabled
};
constexpr u32 kAllLongCountersMask = 0xFFF;
// Converts ticks of the 24 MHz counter to the unit of SamplePeriod::period, which is a cycle of 1 GHz.
constexpr u64 ticks_to_sampler_cycles(u64 ticks) { return ticks * 1000 / 24; }

union UnitSamplerControl {  // collects the counters of the GPU's units
  static constexpr u32 offset = 0x11300;
  u32 word = 0;
  Bit32<0> is_on;
  Bit32<2> is_paused;
  Bit32<3> bit_3;
  Bit32<4> bit_4;
};
inline void set_gpu_unit_sampler_enabled(bool is_on) {
  modify<UnitSamplerControl>(kpqGpu, [=](UnitSamplerControl& sampler) {
    sampler.is_on = is_on;
    if (is_on) sampler.is_paused = 0;
  });
}

// Counters must not change while they are read. The firmware therefore requests a snapshot, and the GPU increments the
// counter of snapshots when it is complete.
using CounterSnapshotRequest = WordRegister<0x10AE0>;
using CounterSnapshotCount = WordRegister<0x10AC8, u64>;
inline bool take_snapshot(u32 tries) {
  const u64 before = read<CounterSnapshotCount>(kpqGpu).word;
  write(kpqGpu, CounterSnapshotRequest{1});
  while (tries--)
    if (read<CounterSnapshotCount>(kpqGpu).word != before) return true;
  return false;
}

// Not 0 if the counters have been set up since the GPU was last switched on.
using CounterSetupStatus = WordRegister<0x1FA00>;

// The bit of GpuSharedTable::counter_groups that adds samples of the GPU's power. The other bits are those of
// GpuCounterSource::flags.
constexpr u32 kPowerSamplesGroupBit = 1 << 2;

// Selects the events on which the GPU samples its counters by itself. `counters` is the number of counters.
void set_up_triggers(u32 counters, u32 groups);
void clear_triggers();  // stops all sampling by the GPU

// The firmware writes this register after it has set up the counters. The written value has no meaning.
using CounterSetupMarker = WordRegister<0x108A8, u64>;
constexpr u64 kCounterSetupMarkerValue = 0x636F'756E'7465'7273;
