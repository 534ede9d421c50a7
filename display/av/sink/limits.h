// What the far end of a link can take.
#pragma once
#include <functional>

#include "common/io_status.h"
#include "display/av/link/link_record.h"

struct SinkLimits {
  // Hertz; 0: without limit.
  u32 pixel_clock = 0, character_rate = 0, tmds_clock = 0;
  u32 tmds_clock_divisor = 0;  // the largest

  struct Judgement {
    IoStatus status = IoStatus::ok;
    const char* format = nullptr;  // of what is said to a rate and its limit
    u32 rate = 0, limit = 0;
  };
  // Whether the display takes fast links, which may have to be scrambled, is asked only if the link is one.
  Judgement judge(const VideoLinkData& link, const std::function<bool()>& takes_fast_links) const;
};
