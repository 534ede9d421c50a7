// Compares the clock of the pipe with the pixel clock of the panel. Their ratio determines the maximum width of videos
// that the pipe can scale down.
#pragma once
#include "display/block_base/block.h"

namespace GXV {

class PipeClocks {
 public:
  // Result of max_downscaled_width() while the clocks are unknown.
  static constexpr u32 kDefaultMaxWidth = 576;

  struct Timing {  // timing of an external display
    u32 rate;      // refresh rate in Hz, as a 16.16 number
    u32 width, height;
  };

  explicit PipeClocks(PipeServices& pipe) : pipe_(pipe) {}

  void updateFrequencies(const Timing* timing = nullptr);

  u64 video_clock() const { return video_clock_; }  // Hz; 0: unknown
  u64 pixel_clock() const { return pixel_clock_; }
  // Returns the width in pixels of the widest video that can be scaled down.
  u32 max_downscaled_width() const { return widest_downscaled_; }

 private:
  u64 read_pixel_clock() const;

  PipeServices& pipe_;
  u64 video_clock_ = 0, pixel_clock_ = 0;
  u32 widest_downscaled_ = kDefaultMaxWidth;
  // Clock of the pipe divided by that of the panel, as a 16.16 number.
  Property<RuntimeProperty::clockRatio> ratio_{pipe_.properties, 0};
};

}  // namespace GXV
