#include "gpu/counters/register_list.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "gpu/counters/host_register.h"
#include "gpu/counters/register_sampler.h"
#include "gpu/counters/registers.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"

void apply_register_entry(const GpuRegisterEntry& entry) {
  constexpr u32 kNext = 4, kDistance = 8;
  const GpuRegisterDescriptor descriptor{entry.descriptor};
  HostDefinedRegister{entry.first_register}.write32(kAllInstancesSelector);
  if (const u32 length = entry.width; length >= 1 && length <= 4) {
    for (u32 i = length - 1; i; --i)
      HostDefinedRegister{descriptor.first_register + i * kDistance}.write32(kNext);
    HostDefinedRegister{descriptor.first_register}.write32(entry.value);
  }
  const HostDefinedRegister changed{descriptor.changed_register * sizeof(u32)};
  changed.write32((changed.read32() & ~entry.clear) | entry.set);
}

void kpqHALPowerOnRegisterSetup() {
  GpuSharedTable& shared = *kpqSharedTable;
  write(kpqGpu, SamplePeriod{0});
  disconnect_counters();
  if (shared.counter_flags & kSampleGpuUnitCounters) set_gpu_unit_sampler_enabled(true);
  begin_sampling();
  write(kpqGpu, WordRegister<0x12200>{0x100});
  write(kpqGpu, WordRegister<0x12208>{1});

  const u32 count = std::min<u32>(shared.register_count, std::size(shared.registers));
  u32 others = 0;
  for (u32 i = 0; i < count; ++i) {
    const GpuRegisterEntry entry = shared.registers[i];
    const u64 kind = GpuRegisterDescriptor{entry.descriptor}.kind;
    if (kind != GpuRegisterDescriptor::kFirmwareCounter) ++others;
    if (kind > GpuRegisterDescriptor::kCounter) apply_register_entry(entry);
  }
  shared.sampled_count = shared.counter_flags & kSampleByFirmware ? count : count - others;
  if (u8* const scratch = host_record(GpuPointer<u8>{shared.sample_scratch}, shared.sample_scratch_size))
    std::memset(scratch, 0, shared.sample_scratch_size);
  report(GpuEvent::kRegisterListApplied, count, others);
}
