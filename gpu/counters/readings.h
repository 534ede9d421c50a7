// How the firmware reads single counters that the host has listed.
#pragma once
#include "gpu/counters/host_register.h"
#include "gpu/protocol/commands.h"
#include "gpu/protocol/counters.h"
#include "gpu/protocol/state_area.h"

// Of pixel work that has rendered; null: there was none.
u64 figure_of(const GpuPixelWork* work, u32 number);  // kGeometrySize or kPartialRenderCount
inline const GpuPixelWork* rendered_work(const void* work) {
  const auto* const pixel_work = static_cast<const GpuPixelWork*>(work);
  return work && pixel_work->kind == kPixelWork ? pixel_work : nullptr;
}

inline GpuCounterDescriptor counter_of(const GpuRegisterEntry& entry) {
  return {entry.set | u64{entry.clear} << 32};
}

// A counter that shows what is selected elsewhere; then it is as before.
u64 read_behind_selector(GpuCounterDescriptor counter);

// A register as it is, for all instances or units together.
u64 read_listed(const GpuRegisterEntry& entry, u32 all);
