// Analyses the pulse in one photodiode's signal over windows of some seconds, to assess the quality of a watch's
// measurements.
#pragma once
#include <optional>

#include "common/numeric.h"
#include "sense/optical/frame.h"
#include "sense/optical/motion_variance.h"

#pragma pack(push, 1)
struct ChannelFeatures {
  u64 time;
  u32 enabled, running;  // a bit for each enabled mode, and for each running algorithm
  u8 mark;               // see OpticalSample::mark
  u16 rate, current;
  // `light` has a bit for each LED. It has no room for all LEDs, so it is 0 for some of them.
  u8 photodiodes, light, gain;
  s32 motion;  // largest variance of the acceleration's axes, in 1/2^24 g^2
  // Means over the window, of two members of OpticalSample: of `value - second_value`, and of `second_value`.
  s32 mean_difference, mean_second;
  u32 deviation;  // standard deviation of the pulse
  s32 amplitude;  // difference between the minima and the maxima of the pulse
  s32 temperature;
  u16 flagged_frames;
};
#pragma pack(pop)
static_assert(sizeof(ChannelFeatures) == 50);

class ChannelFeatureExtractor {
 public:
  struct Window {
    s32 frames, warm_up;
  };
  static Window window_for(u32 rate);

  // Adds a sample, and the wrist's acceleration if it is known. Returns the result at the end of a window, otherwise
  // nothing.
  std::optional<ChannelFeatures> add(const OpticalSample& sample,
                                     const std::optional<Acceleration>& acceleration = {});

 private:
  static constexpr u32 kFilterSectionCount = 3, kMaxExtremes = 40;
  struct Extremes {
    float sum = 0;
    u32 count = 0;
    void add(float value);
    float mean() const { return count ? sum / static_cast<float>(count) : 0; }
  };
  struct Sums {
    float filtered = 0, squares = 0, difference = 0, second = 0;
    Extremes peaks, valleys;
    MotionVariance motion;
    u16 flagged = 0;
  };

  void configure(u32 rate);
  void add_filtered_value(float value);
  ChannelFeatures finish(const OpticalSample& sample) const;

  u32 rate_ = 0;
  s32 count_ = 0;  // number of frames in the window; negative while the filter settles
  Window window_{};
  std::optional<Biquads<kFilterSectionCount>> filter_;
  float last_[2] = {};
  Sums sums_;
};
