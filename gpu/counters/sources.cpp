#include "gpu/counters/sources.h"

#include <iterator>

#include "gpu/counters/firmware_sampler.h"
#include "gpu/counters/register_list.h"
#include "gpu/counters/registers.h"
#include "gpu/hardware/translation.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/memory/init_data.h"

GpuCounterSource* counter_source(u32 source) {
  if (source >= kpqStateArea->counter_source_count) return nullptr;
  return host_record(
      GpuPointer<GpuCounterSource>{kpqStateArea->counter_sources + source * sizeof(GpuCounterSource)});
}

GpuCounterBuffer* counter_buffer(u32 buffer) {
  return host_record(
      GpuPointer<GpuCounterBuffer>{kpqStateArea->counter_buffers + buffer * sizeof(GpuCounterBuffer)});
}

namespace {
void reset_samplers() {
  constexpr u32 kTriggers = 0x108A0, kTriggersEnd = 0x108C8;
  write(kpqGpu, PixelInstanceSelect{kAllInstancesSelector});
  write(kpqGpu, VertexInstanceSelect{kAllInstancesSelector});
  for (u32 offset = kTriggers; offset < kTriggersEnd; offset += sizeof(u64))
    write_register64(kpqGpu.base + offset, 0);
  disconnect_counters();
  modify<UnitSamplerControl>(kpqGpu, [](UnitSamplerControl& sampler) {
    sampler.bit_3 = 1;
    sampler.bit_4 = 0;
  });
  write(kpqGpu, WordRegister<0x12200>{0x100});
  write(kpqGpu, WordRegister<0x12208>{1});
  set_gpu_unit_sampler_enabled(true);
  write(kpqGpu, SamplePeriod{0});
}
}  // namespace

void kpqHALPerfCtrSourceSetup() {
  for (u32 i = 1; const GpuCounterSource* const source = counter_source(i); ++i)
    if (source->is_enabled)
      for_each_buffer(*source, [](u32 index) {
        const GpuCounterBuffer& buffer = *counter_buffer(index);
        if (buffer.base && buffer.size) refresh_translation(buffer.translation_context);
      });
  reset_samplers();
  reset_last_sample();
  const u32 count = kpqStateArea->counter_count;
  for (u32 i = 0; i < count && i < std::size(kpqStateArea->counters); ++i) {
    const GpuRegisterEntry entry = kpqStateArea->counters[i];
    if (GpuRegisterDescriptor{entry.descriptor}.kind > GpuRegisterDescriptor::kCounter)
      apply_register_entry(entry);
  }
  write(kpqGpu, CounterSetupMarker{kCounterSetupMarkerValue});
}
