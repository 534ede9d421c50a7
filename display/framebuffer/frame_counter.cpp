#include "display/framebuffer/frame_counter.h"

namespace GXV {

void FrameCounter::count(u32 new_mode, u32 new_value) {
  if (new_mode == kFullRefreshMode || new_mode == kReducedRefreshMode) mode_ = new_mode;
  if (new_value) value_ = new_value;
  counts_[mode_ == kReducedRefreshMode] += frame_count();
}

u32 FrameCounter::frame_count() const {
  if (!frame_period) return 1;
  const u64 period = mode_ == kReducedRefreshMode ? frame_period * value_ >> 16 : frame_period;
  return period ? static_cast<u32>((frame_duration + period / 2) / period) : 0;
}

}  // namespace GXV
