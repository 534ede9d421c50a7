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
  gpu_.chip.after(latency, [this, next = static_cast<u32>(value) & kState, request = ++requests_] {
    if (request != requests_) return;
    changes.push_back({gpu_.chip.now(), next});
    set(kControl, next);
    gpu_.set_power(next);
    gpu_.megahertz = kMegahertz * next;
  });
}

}  // namespace soc
