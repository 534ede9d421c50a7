// What a photodiode sees of the pulse, for those who watch how well a watch measures: its strength and how it spreads, over
// windows of some seconds.
#pragma once
#include <optional>

#include "common/numeric.h"
#include "sense/optical/frame.h"

#pragma pack(push, 1)
struct ChannelFeatureRecord {
  u64 time;
  u32 enabled, running;  // modes and algorithms
  u8 mark;               // how the chip was set
  u16 rate, current;
  u8 photodiodes, light, gain;
  s32 motion;                        // variance, in 1/2^24
  s32 mean_difference, mean_second;  // of the two values that a sample has
  u32 deviation;                     // of the pulse
  s32 amplitude;                     // from its valleys to its peaks
  s32 temperature;
  u16 flagged_frames;
};
#pragma pack(pop)
static_assert(sizeof(ChannelFeatureRecord) == 50);

class ChannelFeature {
 public:
  struct Window {
    s32 frames, warm_up;
  };
  static Window window_for(u32 rate);

  // At the end of a window, what was found in it.
  std::optional<ChannelFeatureRecord> add(const OpticalSample& sample);

 private:
  static constexpr u32 kSections = 3, kMostExtremes = 40;
  struct Extremes {
    float sum = 0;
    u32 count = 0;
    void add(float value);
    float mean() const { return count ? sum / static_cast<float>(count) : 0; }
  };
  struct Sums {
    float filtered = 0, squares = 0, difference = 0, second = 0;
    Extremes peaks, valleys;
    u16 flagged = 0;
  };

  void configure(u32 rate);
  void add_filtered(float value);
  ChannelFeatureRecord finish(const OpticalSample& sample) const;

  u32 rate_ = 0;
  s32 count_ = 0;  // of the window's frames; negative while the filter warms up
  Window window_{};
  std::optional<Biquads<kSections>> filter_;
  float last_[2] = {};
  Sums sums_;
};
