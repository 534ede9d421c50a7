#include "soc/gpu/power_controller.h"

namespace soc {
namespace {
constexpr u64 kControlRegister = 0x1000;
constexpr u32 kStateRequestBit = 0x10, kStateMask = 0xF;
}  // namespace

void GpuPowerController::write(u64 offset, int width, u64 value) {
  RegisterStorage::write(offset, width, value);
  if (offset != kControlRegister || !(value & kStateRequestBit)) return;
  set(kControlRegister, state() | kStateRequestBit);
  next_ = static_cast<u32>(value) & kStateMask;
  if (!next_) gpu_.begin_power_off();
  change_.set(latency);
}

void GpuPowerController::apply_requested_state() {
  changes.push_back({gpu_.chip.now(), next_});
  set(kControlRegister, next_);
  gpu_.set_power(next_);
  gpu_.megahertz = kFrequencyStepMegahertz * next_;
}

}  // namespace soc
