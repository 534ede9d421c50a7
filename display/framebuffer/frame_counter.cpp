#include "display/framebuffer/frame_counter.h"

namespace GXV {

void FrameCounter::count(u32 wanted_mode, u32 wanted_value) {
  if (wanted_mode == 1 || wanted_mode == 2) mode_ = wanted_mode - 1;
  if (wanted_value) value_ = wanted_value;
  counts_[mode_] += frames();
}

u32 FrameCounter::frames() const {
  if (!frame_period) return 1;
  // `value_` has 16 fractional bits.
  const u64 period = mode_ == 0 ? frame_period : frame_period * value_ >> 16;
  return period ? static_cast<u32>((frame_duration + period / 2) / period) : 0;
}

}  // namespace GXV
