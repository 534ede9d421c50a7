#include "gpu/counters/readings.h"

#include "gpu/memory/host_memory.h"
#include "gpu/protocol/memory.h"

u64 pixel_work_counter(const GpuPixelWork* work, u32 number) {
  constexpr u32 kPageBits = 12;
  if (!work) return 0;
  if (number == kPartialRenderCount) return work->partial_renders;
  const GpuGeometryState* const geometry = host_record(work->geometry);
  return geometry ? (geometry->value_14580 + 4 * geometry->value_14530) << kPageBits : 0;
}

u64 read_indirect_counter(GpuCounterDescriptor counter) {
  const HostDefinedRegister selector{counter.selector};
  const u32 selected = selector.read32();
  selector.write32(static_cast<u32>(+counter.selected));
  const u64 value = HostDefinedRegister{counter.counter}.read();
  selector.write32(selected);
  return value;
}

u64 read_listed_register(const GpuRegisterEntry& entry, u32 all) {
  HostDefinedRegister{entry.first_register}.write32(all);
  const u64 value = HostDefinedRegister{GpuRegisterDescriptor{entry.descriptor}.read_register}.read();
  const u32 bits = 16 * (entry.width & 3);
  return bits ? value & ((u64{1} << bits) - 1) : value;
}
