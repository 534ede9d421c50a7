#include "soc/gpu/gpu.h"

#include "soc/gpu/map.h"

namespace soc {
namespace {
constexpr u64 kInterruptEnable = 0x10A00, kInterruptStatus = 0x10A08, kInterruptClear = 0x10A10;
}  // namespace

u64 Gpu::read(u64 offset, int width) {
  return offset == kInterruptStatus ? status_ : GpuHandshakes::read(offset, width);
}

void Gpu::write(u64 offset, int width, u64 value) {
  GpuHandshakes::write(offset, width, value);
  if (offset == kInterruptClear) status_ &= ~static_cast<u32>(value);
  compute.written(offset, value);
  raise(0);
}

void Gpu::raise(u32 interrupts) {
  status_ |= interrupts;
  interrupts_.set_line(map::kGpuInterruptLine, status_ & get(kInterruptEnable));
}

}  // namespace soc
