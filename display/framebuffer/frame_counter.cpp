#include "display/framebuffer/frame_counter.h"

namespace GXV {

void FrameCounter::count(u32 wanted_mode, u32 wanted_value) {
  if (wanted_mode == 1 || wanted_mode == 2) mode_ = wanted_mode - 1;
  if (wanted_value) value_ = wanted_value;
  counts_[mode_] += frames();
}

u32 FrameCounter::frames() const {
  constexpr u64 kSecond = 1'000'000'000, kOne = 0x1'0000;
  if (!base_rate) return 1;
  const u64 rate = mode_ == 0 ? base_rate : value_ ? base_rate * kOne / value_ : 0;
  const u64 period = rate ? kSecond * kOne / rate : 0;
  return period ? static_cast<u32>(frame_duration / period) : 0;
}

}  // namespace GXV
