// Functions that read single counters from the host's list.
#pragma once
#include "gpu/counters/host_register.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/counters.h"
#include "gpu/protocol/state_area.h"

// Returns one of the firmware's counters of rendered pixel work. `number` selects it: kGeometryBytes or
// kPartialRenderCount. Returns 0 if `work` is null.
u64 pixel_work_counter(const GpuPixelWork* work, u32 number);
inline const GpuPixelWork* as_pixel_work(const void* work) {
  const auto* const pixel_work = static_cast<const GpuPixelWork*>(work);
  return work && pixel_work->kind == kPixelWork ? pixel_work : nullptr;
}

inline GpuCounterDescriptor counter_descriptor(const GpuRegisterEntry& entry) {
  return {entry.set | u64{entry.clear} << 32};
}

// Reads a counter that is only visible while a selector register has a certain value, then restores the selector.
u64 read_indirect_counter(GpuCounterDescriptor counter);

// Reads a register of the host's list without further processing. `all` is the value that selects all instances or
// units of the GPU together.
u64 read_listed_register(const GpuRegisterEntry& entry, u32 all);
