#include "gpu/counters/collection.h"

#include <algorithm>
#include <iterator>

#include "gpu/counters/power_samples.h"
#include "gpu/counters/registers.h"
#include "gpu/hardware/translation.h"
#include "gpu/memory/init_data.h"
#include "gpu/work/channel.h"

namespace {
using CollectionTarget = WordRegister<0x1FA20, u64>;  // counter set and translation context
// The first of two adjacent registers for the addresses in GpuCounterCollection::host_words, at which the host reads
// the GPU's positions.
using HostWordAddress = WordRegister<0x1FA28, u64>;
using WritePosition = WordRegister<0x1FA38, u64>;
using Start = WordRegister<0x1FA40, u64>;
using LastCollectionSlot = WordRegister<0x1FA48, u64>;
using ReadPosition = WordRegister<0x1FA50, u64>;
using PositionInSecondBuffer = WordRegister<0x1FA58, u64>;
constexpr u32 kSelectorRegistersOffset = 0x1F000;
constexpr u64 kAddress = 0xFF'FFFF'FFF0, kIsEnabled = u64{1} << 63;
constexpr u32 kCollectionSlotSize = 16;

// Returns the sampling period in cycles, or 0 if the counter groups need none.
u32 sample_period(const GpuSharedTable& shared) {
  const u32 period = shared.sample_period;
  if (shared.counter_groups & GpuCounterSource::kPeriodInCycles) return period;
  if (shared.counter_groups & GpuCounterSource::kPeriodInTicks)
    return static_cast<u32>(ticks_to_sampler_cycles(period));
  return 0;
}

void set_sample_period(const GpuSharedTable& shared) {
  const u32 groups = shared.counter_groups, period = sample_period(shared);
  modify<SamplePeriod>(kpqGpu, [=](SamplePeriod& all) {
    all.long_counters = groups & GpuCounterSource::kSampledAtWorkBoundaries ? kAllLongCountersMask : 0;
    if (!period) return;
    all.period = period;
    all.is_on = 1;
  });
}
}  // namespace

void kpqPerfCollectStart() {
  const LockGuard lock(kpqWorkStateLock);
  kpqPerfCollectStop();  // stores the GPU's positions if it is already counting
  GpuSharedTable& shared = *kpqSharedTable;
  GpuCounterCollection& collection = shared.collections[0];
  if (!collection.base) return;  // the host has taken the buffer back
  const u32 context = collection.translation_context;
  refresh_translation(context);
  write(kpqGpu, CollectionTarget{collection.counter_set | u64{context} << 8});
  for (u32 i = 0; i < 2; ++i) {
    constexpr u64 kFlags = kIsEnabled | 0xF;  // bits of `host_words` that are not part of the address
    const u64 address = collection.host_words[i] & ~kFlags;
    write(kpqGpu, HostWordAddress{address | kIsEnabled}, i * sizeof(u64));
  }
  write(kpqGpu, WritePosition{collection.positions[0] & kAddress});
  write(kpqGpu, ReadPosition{collection.positions[1] & kAddress});
  write(kpqGpu, PositionInSecondBuffer{collection.positions[1] & kAddress});
  write(kpqGpu, Start{collection.base & kAddress});
  write(kpqGpu, LastCollectionSlot{(collection.base + collection.size - kCollectionSlotSize) & kAddress});
  write(kpqGpu, CounterSetupMarker{kCounterSetupMarkerValue});
  const u32 count = std::min<u32>(collection.selector_count, std::size(collection.selectors));
  for (u32 i = 0; i < count; ++i)
    write_register32(kpqGpu.base + kSelectorRegistersOffset + i * sizeof(u32), collection.selectors[i]);
  if (shared.sample_mode == GpuSetSampleModeCommand::kGpuUnitCountersOnly) set_gpu_unit_sampler_enabled(true);
  if (count) set_sample_period(shared);
  collection.is_active = 1;
}

void kpqPerfCollectStop() {
  const LockGuard lock(kpqWorkStateLock);
  GpuCounterCollection& collection = kpqSharedTable->collections[0];
  if (!collection.is_active) return;
  if (kpqSharedTable->sample_mode == GpuSetSampleModeCommand::kGpuUnitCountersOnly)
    set_gpu_unit_sampler_enabled(false);
  write(kpqGpu, SamplePeriod{0});
  kpqCPMSQuiesce();
  // If the counters were not set up, kpqCPMSQuiesce() has not stored the second position.
  collection.positions[0] = read<WritePosition>(kpqGpu).word;
  collection.positions[1] = read<PositionInSecondBuffer>(kpqGpu).word;
  collection.is_active = 0;
}

void kpqCPMSQuiesce() {
  using CollectorBusy = WordRegister<0x1FA08>;
  if (!read<CounterSetupStatus>(kpqGpu).word) return;
  if (kpqSharedTable->counter_groups & kPowerSamplesGroupBit) stop_power_sampling();
  clear_triggers();
  poll([] { return !(read<CollectorBusy>(kpqGpu).word & 0x7F); });
  write(kpqGpu, CounterSetupStatus{0});
  kpqSharedTable->collections[0].positions[1] = read<PositionInSecondBuffer>(kpqGpu).word;
}
