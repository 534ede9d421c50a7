#include "soc/gpu/gpu.h"

#include <stdexcept>

#include "soc/gpu/map.h"

namespace soc {
namespace {
constexpr u64 kInterruptEnable = 0x10A00, kInterruptStatus = 0x10A08, kInterruptClear = 0x10A10;
constexpr u64 kComputeKick = 0x10180, kComputeDuration = 0x14020, kComputeIdentifier = 0x14000;
constexpr u32 kComputeDone = 1, kCompute = 2;
}  // namespace

u64 Gpu::read(u64 offset, int width) {
  return offset == kInterruptStatus ? status_ : Storage::read(offset, width);
}

void Gpu::write(u64 offset, int width, u64 value) {
  Storage::write(offset, width, value);
  if (offset == kInterruptClear) status_ &= ~static_cast<u32>(value);
  if (offset == kComputeKick && value) start_compute();
  raise(0);
}

void Gpu::raise(u32 interrupts) {
  status_ |= interrupts;
  interrupts_.set_line(map::kGpuInterruptLine, status_ & get(kInterruptEnable));
}

void Gpu::start_compute() {
  if (is_computing_) throw std::runtime_error("compute work is started while other work still runs");
  is_computing_ = true;
  const Work work{get(kComputeDuration, 8), get(kComputeIdentifier, 8)};
  if (on_start) on_start(work);
  core_.after(work.duration, [this, work, begin = core_.now()] {
    is_computing_ = false;
    runs.push_back({kCompute, work.identifier, begin, core_.now()});
    raise(kComputeDone);
  });
}

}  // namespace soc
