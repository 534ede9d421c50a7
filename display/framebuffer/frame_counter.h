// Counts the displayed frames for each refresh mode. If the pipe repeats frames, a swap counts as the number of frames
// for which it was displayed.
#pragma once
#include <array>

#include "display/protocol/swap.h"

namespace GXV {

class FrameCounter {
 public:
  void count(u32 new_mode, u32 new_value);  // `refresh_mode` and `refresh_value` of a displayed swap

  // Set by the pipe, both in the same unit. `frame_duration` is the time for which the last frame was displayed.
  // `frame_period` is the shortest duration of a frame; if it is 0, each swap counts as one frame.
  u64 frame_duration = 0, frame_period = 0;

  const std::array<u32, 2>& counts() const { return counts_; }  // for the full mode and the reduced one

 private:
  u32 frame_count() const;

  std::array<u32, 2> counts_{};
  u32 mode_ = kFullRefreshMode, value_ = 0;
};

}  // namespace GXV
