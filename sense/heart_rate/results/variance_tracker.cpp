#include "sense/heart_rate/results/variance_tracker.h"

#include <algorithm>

namespace {
constexpr u32 kFramesPerHalfSecond = VarianceTracker::kFramesPerSecond / 2,
              kFramesPerWindow = 5 * VarianceTracker::kFramesPerSecond,
              kFramesPerLongWindow = 300 * VarianceTracker::kFramesPerSecond,
              kSuppressedFrameCount = 62 * VarianceTracker::kFramesPerSecond;
}  // namespace

u32 VarianceTracker::finish_half_second_window(float motion, const HeartRateEstimate& estimate,
                                               bool is_suppressed) {
  half_second_ = 0;
  std::copy_backward(history_.begin(), history_.end() - 1, history_.end());
  history_[0] = motion;
  motion_ = std::max({history_[0], history_[5], history_[10], history_[15]});
  longer_motion_ = *std::max_element(history_.begin(), history_.end() - 1);
  if (!is_suppressed && motion_ < kMaxRestMotion && estimate.confidence >= config_.min_confidence &&
      estimate.confidence > window_.best.confidence) {
    window_.best = estimate;
    window_.frame = frame_;
  }
  return kHalfSecondEnded;
}

u32 VarianceTracker::close_window() {
  window_.frames = 0;
  if (window_.best.confidence < 1) return kWindowClosed;
  if (window_.best.confidence > long_window_.best.confidence) {
    long_window_.best = window_.best;
    long_window_.frame = window_.frame;
  }
  return kWindowClosed | kWindowHasEstimate | age(window_) / kFramesPerHalfSecond << 12;
}

u32 VarianceTracker::close_long_window() {
  long_window_.frames = 0;
  if (long_window_.best.confidence < 1) return kLongWindowClosed;
  const u32 frames = age(long_window_);
  suppressed_ = kSuppressedFrameCount > frames ? kSuppressedFrameCount - frames : 0;
  return kLongWindowClosed | kLongWindowHasEstimate | frames / kFramesPerHalfSecond << 16;
}

u32 VarianceTracker::variance_tracker_step(float motion, const HeartRateEstimate& estimate) {
  ++frame_;
  ++half_second_;
  const bool is_suppressed = suppressed_ > 0;
  suppressed_ -= is_suppressed;
  u32 flags = is_suppressed ? u32{kSelectionSuppressed} : 0;
  if (half_second_ == kFramesPerHalfSecond - 1) flags |= kHalfSecondEndsWithNextFrame;
  const bool may_select = !is_suppressed || (config_.includes_last_suppressed && !suppressed_);
  if (half_second_ == kFramesPerHalfSecond) flags |= finish_half_second_window(motion, estimate, !may_select);
  if (frame_ - marked_ >= kFramesPerSecond) {
    marked_ = frame_;
    flags |= kFullSecondEnded;
  }
  if (++window_.frames == 1) {
    window_.best.confidence = -1;
    window_.frame = frame_;
  }
  if (++long_window_.frames == 1) long_window_.best.confidence = -1;
  if (window_.frames == kFramesPerWindow) flags |= close_window();
  if (long_window_.frames == kFramesPerLongWindow) flags |= close_long_window();
  return flags;
}
