#include "display/av/sink/limits.h"

#include <algorithm>

#include "display/av/link/rates.h"

SinkLimits::Result SinkLimits::validate(const VideoLinkData& link,
                                        const std::function<bool()>& supports_fast_links) const {
  constexpr u64 kFast = 340'000'000;
  constexpr u32 kFastDivisor = 4;
  constexpr IoStatus kNoBandwidth{0xE000'02EC}, kUnsupportedMode{0xE000'02E6};
  if (link.colour.encoding > kLastEncodingWithKnownRate)
    return {IoStatus::bad_argument, "encoding %u is above %u", link.colour.encoding,
            kLastEncodingWithKnownRate};
  const u32 pixels = PYXAV::pixelRate(link.timing);
  const u64 characters = PYXAV::linkCharacterRate(link);
  if (pixel_clock && pixels > pixel_clock)
    return {kNoBandwidth, "***pixel clock (%u) exceeds max pixel clock (%u)", pixels, pixel_clock};
  if (character_rate && characters > character_rate)
    return {kNoBandwidth, "***HDMIRX character rate (%ucsc) exceeds max TMDS character rate (%ucsc)",
            static_cast<u32>(characters), character_rate};
  const u32 divisor = std::min(characters > kFast ? kFastDivisor : 1, tmds_clock_divisor);
  const u32 clock = divisor ? static_cast<u32>(characters / divisor) : 0;
  if (tmds_clock && clock > tmds_clock)
    return {kNoBandwidth, "***HDMIRX clock rate (%uHz) exceeds max TMDS clock(%uHz)", clock, tmds_clock};
  if (characters > kFast && !supports_fast_links())
    return {kUnsupportedMode, "***HDMIRX does not support scrambling (required)"};
  return {};
}
