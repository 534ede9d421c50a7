#include "soc/gpu/power_controller.h"

namespace soc {
namespace {
constexpr u64 kControl = 0x1000;
constexpr u32 kRequest = 0x10, kState = 0xF;
}  // namespace

void GpuPowerController::write(u64 offset, int width, u64 value) {
  Storage::write(offset, width, value);
  if (offset != kControl || !(value & kRequest)) return;
  set(kControl, state() | kRequest);
  next_ = static_cast<u32>(value) & kState;
  change_.set(latency);
}

void GpuPowerController::change() {
  changes.push_back({gpu_.chip.now(), next_});
  set(kControl, next_);
  gpu_.set_power(next_);
  gpu_.megahertz = kMegahertz * next_;
}

}  // namespace soc
