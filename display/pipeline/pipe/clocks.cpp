#include "display/pipeline/pipe/clocks.h"

#include <bit>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr const char *kLogName = "updateFrequencies", *kMinFrequencyKey = "minimum-frequency";
enum Clock : u32 { kPipe = 0, kVideo = 1 };

using PrintfU64 = unsigned long long;
}  // namespace

u64 PipeClocks::read_pixel_clock() const {
  const u64 minimum = pipe_.read_frequency(kMinFrequencyKey);
  if (minimum >= video_clock_ && minimum) return minimum;
  const u64 clock = pipe_.getClockFrequency(kPipe);
  if (!minimum)
    log_error("GXV %s: %s property not found, using getClockFrequency(0) instead.\n", kLogName,
              kMinFrequencyKey);
  else
    log_error(
        "GXV %s EDT ERROR: %s pixelClock %lld < videoClock %lld. Using getClockFrequency(0) (%lld) "
        "instead.\n",
        kLogName, kMinFrequencyKey, PrintfU64{minimum}, PrintfU64{video_clock_}, PrintfU64{clock});
  return clock;
}

void PipeClocks::updateFrequencies(const Timing* timing) {
  if (pipe_.is_external_link && !timing) {
    log_error("GXV %s called on secondary display with no timing set\n", "setup_video_limits");
    return;
  }
  if (pipe_.is_external_link) {
    const auto pixels_per_second = timing->width * (timing->rate >> 16) * timing->height;
    video_clock_ = pixels_per_second / 2;
  } else {
    video_clock_ = pipe_.getClockFrequency(kVideo);
  }
  pixel_clock_ = read_pixel_clock();
  if (pixel_clock_ < video_clock_) {
    log_error("GXV %s EDT ERROR: getClockFrequency(0) (%lld) < videoClock %lld! Giving up on frequencies.\n",
              kLogName, PrintfU64{pixel_clock_}, PrintfU64{video_clock_});
    video_clock_ = pixel_clock_ = 0;
  }
  widest_downscaled_ = kDefaultMaxWidth;
  if (video_clock_) {
    // Dividing both clocks by their common factors of two leaves room for 16 fractional bits.
    const int halvings = std::min(std::countr_zero(video_clock_), std::countr_zero(pixel_clock_));
    const u64 dividend = pixel_clock_ >> halvings, divisor = video_clock_ >> halvings;
    const u64 ratio = (dividend << 16) / divisor;
    ratio_.set_and_notify_host(pipe_.properties, static_cast<u32>(ratio));
    widest_downscaled_ = static_cast<u32>(ratio * 2 * pipe_.width >> 16);
  }
  pipe_.publish("MaxVideoSrcDownscalingWidth", widest_downscaled_);
  pipe_.publish_u64("VideoClock", video_clock_);
  pipe_.publish_u64("PixelClock", pixel_clock_);
}

}  // namespace GXV
