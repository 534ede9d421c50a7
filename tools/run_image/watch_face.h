// A watch face with the time, the wearer's heart rate, and the day's steps.
#pragma once
#include <string>
#include <vector>

#include "host/display/painter.h"
#include "soc/display/pipe.h"

struct WatchFace {
  std::string time;        // for example "07:10"
  u32 pulse = 0;           // 0: unknown
  double steps_taken = 0;  // share of the daily goal

  host::PixelFunction pixel_function() const;
  // Draws the panel's picture with the watch's case as text.
  static std::vector<std::string> picture_as_text(const soc::Picture& panel);
};
