// How fast the pipe works compared with the panel, and so how much smaller it can make a video on its way.
#pragma once
#include "display/block_base/block.h"

namespace GXV {

class PipeClocks {
 public:
  static constexpr u32 kNarrowest = 576;  // if nothing is known

  struct Timing {  // of a display that can be unplugged
    u32 rate;      // Hz, 16.16
    u32 width, height;
  };

  explicit PipeClocks(PipeServices& pipe) : pipe_(pipe) {}

  void updateFrequencies(const Timing* timing = nullptr);

  u64 video_clock() const { return video_clock_; }  // Hz; 0: unknown
  u64 pixel_clock() const { return pixel_clock_; }
  u32 widest_downscaled() const { return widest_downscaled_; }  // source of a video

 private:
  u64 read_pixel_clock() const;

  PipeServices& pipe_;
  u64 video_clock_ = 0, pixel_clock_ = 0;
  u32 widest_downscaled_ = kNarrowest;
  Property<RuntimeProperty::clockRatio> ratio_{pipe_.properties, 0};  // 16.16
};

}  // namespace GXV
