// Selects the heart-rate results: for every five seconds, the most reliable estimate at rest; for every five minutes,
// the most reliable one of these estimates. `motion` is the variance of the acceleration, in g^2.
#pragma once
#include <array>

#include "common/types.h"

struct HeartRateEstimate {
  u32 heart_rate = 72;
  s32 confidence = -1;  // in percent; negative: no estimate yet
};

class VarianceTracker {
 public:
  static constexpr u32 kFramesPerSecond = 8;  // one second, in frames
  static constexpr float kMaxRestMotion =
      0.004f;  // in g^2; estimates are only selected while there is less motion

  enum Flags : u32 {
    // No estimates are selected in the first 62 seconds after the best estimate of the previous five-minute window.
    kSelectionSuppressed = 0x02,
    kHalfSecondEndsWithNextFrame = 0x04,
    kWindowClosed = 0x08,
    kWindowHasEstimate = 0x10,
    kLongWindowClosed = 0x20,
    kLongWindowHasEstimate = 0x40,
    kHalfSecondEnded = 0x80,
    kFullSecondEnded = 0x100,
  };
  // Returns the age of the best estimate of the last five seconds, in half seconds.
  static constexpr u32 best_estimate_age_from_flags(u32 flags) { return flags >> 12 & 15; }

  // The generations select estimates with slightly different configurations.
  struct Config {
    s32 min_confidence = 6;  // in percent; estimates with less confidence are never selected
    // Whether an estimate may already be selected in the last frame that has the flag kSelectionSuppressed.
    bool includes_last_suppressed = false;
  };
  VarianceTracker() = default;
  explicit VarianceTracker(const Config& config) : config_(config) {}

  u32 variance_tracker_step(float motion, const HeartRateEstimate& estimate);  // returns Flags
  const HeartRateEstimate& best() const { return window_.best; }
  // The best estimate within five minutes.
  const HeartRateEstimate& best_long_window_estimate() const { return long_window_.best; }
  float motion() const { return motion_; }                   // maximum of the latest ten seconds
  float long_term_motion() const { return longer_motion_; }  // maximum of the latest fifteen seconds

 private:
  struct Window {
    HeartRateEstimate best;
    u32 frame = 0;  // number of the frame with the best estimate
    u32 frames = 0;
  };
  u32 finish_half_second_window(float motion, const HeartRateEstimate& estimate, bool is_suppressed);
  u32 close_window();
  u32 close_long_window();
  u32 age(const Window& window) const { return frame_ - window.frame; }

  Config config_;
  std::array<float, 31> history_{};
  float motion_ = 0, longer_motion_ = 0;
  u32 frame_ = 0, half_second_ = 0, marked_ = 0, suppressed_ = 0;
  Window window_, long_window_;
};
