// The limits of the display at the end of a link.
#pragma once
#include <functional>

#include "common/io_status.h"
#include "display/av/link/link_record.h"

struct SinkLimits {
  // Limits in Hz; 0: unlimited.
  u32 pixel_clock = 0, character_rate = 0, tmds_clock = 0;
  u32 tmds_clock_divisor = 0;  // the largest divisor of the TMDS clock that the display supports

  struct Result {
    IoStatus status = IoStatus::ok;
    const char* format = nullptr;  // format of a log message with the rate and its limit as arguments
    u32 rate = 0, limit = 0;
  };
  // Checks a link. Calls `supports_fast_links` only if the link is so fast that it may have to be scrambled.
  Result validate(const VideoLinkData& link, const std::function<bool()>& supports_fast_links) const;
};
