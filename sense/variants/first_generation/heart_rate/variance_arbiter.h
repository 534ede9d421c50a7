// Measures the heart rate continuously: the network estimates it from light and motion once a second, and every five
// seconds the estimate with the highest confidence becomes a result.
#pragma once
#include <optional>
#include <span>

#include "common/numeric.h"
#include "sense/heart_rate/results/result.h"
#include "sense/heart_rate/results/sample_bins.h"
#include "sense/heart_rate/results/signal_quality.h"
#include "sense/heart_rate/results/variance_tracker.h"
#include "sense/heart_rate/results/wear_score.h"
#include "sense/network/heart_rate_network.h"

struct ArbiterFrame {
  static constexpr u32 kChannelCount = 2, kMotionSampleCount = 4;
  struct Channel {
    float dark, lit;
    bool is_flagged;
  };
  struct Axes {
    float x, y, z;
  };

  u16 number;  // counts the frames for this algorithm
  u64 time;
  bool has_wear_sample, skips_network;
  Channel channels[kChannelCount];
  Axes activity;                    // how much the wrist moves
  Axes motion[kMotionSampleCount];  // motion since the last frame
};

class VarianceArbiter {
 public:
  explicit VarianceArbiter(nn_network* network);

  void begin(u64 time) { start_ = time; }
  void variance_arbiter_reset_state();  // call if the next frame does not continue the last one
  u32 add(const ArbiterFrame& frame);   // returns the number of frames missing before this one

  // The outcome of the last frame.
  const std::optional<ArbiterResult>& result() const { return result_; }
  bool half_second_ends_with_next_frame() const {
    return flags_ & VarianceTracker::kHalfSecondEndsWithNextFrame;
  }
  bool has_updated_watch_worn_score() const { return has_updated_watch_worn_score_; }
  bool has_full_second_ended() const { return has_full_second_ended_; }
  const HeartRateEstimate& estimate() const { return estimate_; }
  float motion() const { return state_.tracker.motion(); }
  u64 last_frame_time() const { return last_frame_time_; }
  void variance_tracker_reset();

 private:
  static constexpr u32 kFramesPerSecond = VarianceTracker::kFramesPerSecond, kNetworkInputRowCount = 32,
                       kWarmUpFrames = 17 * kFramesPerSecond;

  void process_current_frame();
  void add_network_input();
  void run_network();
  void copy_recurrent_states();
  void update_signal_quality();
  ArbiterResult make_result();

  nn_network* const network_;
  u64 start_ = 0, last_frame_time_ = 0;
  HeartRateEstimate estimate_;
  WatchWornScore wear_;
  u32 wear_frames_ = 0;
  struct LightSignalFilter {
    Biquads<1> high_pass;
    Biquads<4> low_pass;
    LightSignalFilter();
  } light_filters_[ArbiterFrame::kChannelCount];

  struct State {  // cleared by a reset
    u32 warm_up = 0;
    SampleBins<ArbiterFrame::kChannelCount> bins;
    SignalQuality quality{kFramesPerSecond};
    VarianceTracker tracker;
    u8 motion_count = 0;
    bool has_last = false;
  } state_;
  float light_[kNetworkInputRowCount][ArbiterFrame::kChannelCount] = {};
  ArbiterFrame::Axes axes_[kNetworkInputRowCount] = {};
  u32 rows_ = 0;
  float recurrent_states_[2 * (62 + 51 + 24)];
  ArbiterFrame current_{};
  bool is_strong_ = false, has_updated_watch_worn_score_ = false, has_full_second_ended_ = false;
  u32 flags_ = 0;
  std::optional<ArbiterResult> result_;
};
