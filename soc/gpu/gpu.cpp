#include "soc/gpu/gpu.h"

#include <stdexcept>

#include "soc/gpu/map.h"

namespace soc {
namespace {
constexpr u64 kInterruptEnable = 0x10A00, kInterruptStatus = 0x10A08, kInterruptClear = 0x10A10;
constexpr u64 kHoldBuffer = 0x14448;
}  // namespace

Gpu::Gpu(Surroundings& chip) : chip(chip), vertex(*this), pixel(*this), compute(*this) {
  buffers.is_used = [this](u32 slot) { return vertex.takes_pages_of(slot); };
}

void Gpu::set_power(bool on) {
  if (on == is_on_) return;
  is_on_ = on;
  status_ = 0;
  clear();
  vertex.reset();
  pixel.reset();
  compute.reset();
  chip.set_line(map::kGpuInterruptLine, false);
}

void Gpu::check_power(u64 offset) const {
  if (is_on_) return;
  char text[64];
  std::snprintf(text, sizeof text, "access to GPU register %#lx, while it is off", offset);
  throw std::runtime_error(text);
}

u64 Gpu::read(u64 offset, int width) {
  check_power(offset);
  return offset == kInterruptStatus ? status_ : GpuHandshakes::read(offset, width);
}

void Gpu::write(u64 offset, int width, u64 value) {
  check_power(offset);
  GpuHandshakes::write(offset, width, value);
  if (offset == kInterruptClear) status_ &= ~static_cast<u32>(value);
  if (offset == kHoldBuffer) buffers.hold(static_cast<u32>(value >> 8), value & 1);
  vertex.written(offset, value);
  pixel.written(offset, value);
  compute.written(offset, value);
  raise(0);
}

void Gpu::raise(u32 interrupts) {
  status_ |= interrupts;
  chip.set_line(map::kGpuInterruptLine, status_ & get(kInterruptEnable));
}

}  // namespace soc
