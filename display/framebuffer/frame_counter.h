// Frames shown, by refresh mode. While the pipe repeats frames by itself, each swap counts for as many as have passed.
#pragma once
#include <array>

#include "common/types.h"

namespace GXV {

class FrameCounter {
 public:
  void count(u32 wanted_mode, u32 wanted_value);

  // From the pipe, in the same unit: how long the last frame has stood, and the shortest time for one; 0: one swap is
  // one frame.
  u64 frame_duration = 0, frame_period = 0;

  const std::array<u32, 2>& counts() const { return counts_; }

 private:
  u32 frames() const;

  std::array<u32, 2> counts_{};
  u32 mode_ = 0, value_ = 0;
};

}  // namespace GXV
