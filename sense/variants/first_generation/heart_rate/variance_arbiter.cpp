#include "sense/variants/first_generation/heart_rate/variance_arbiter.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {
constexpr float kHighPassCoefficients[] = {0.95166707f, -1.903334141f, 0.95166707f, -1.900996685f,
                                           0.905671597f};
constexpr float kLowPassCoefficients[] = {0.000168582f,
                                          0.000337164f,
                                          0.000168582f,
                                          -0.466459364f,
                                          0,  //
                                          1,
                                          2,
                                          1,
                                          -0.970518291f,
                                          0.266656846f,  //
                                          1,
                                          2,
                                          1,
                                          -1.09406805f,
                                          0.427905947f,  //
                                          1,
                                          1,
                                          0,
                                          -1.340700746f,
                                          0.749794722f};
constexpr u64 kMaxFrameGapTicks = 7'200'000'000;
constexpr float kLightScale = 20000;
constexpr u32 kWearSampleInterval = 20;  // every 20th wear sample is used for the wear score
}  // namespace

VarianceArbiter::LightSignalFilter::LightSignalFilter()
    : high_pass(kHighPassCoefficients), low_pass(kLowPassCoefficients) {}

VarianceArbiter::VarianceArbiter(nn_network* network) : network_(network) {}

void VarianceArbiter::variance_arbiter_reset_state() {
  state_ = State();
  rows_ = 0;
  estimate_.confidence = -1;  // the earlier heart rate must not be selected as a new result
}

void VarianceArbiter::variance_tracker_reset() {
  state_.tracker = VarianceTracker();
  state_.motion_count = 0;
}

u32 VarianceArbiter::add(const ArbiterFrame& frame) {
  const u32 jump = static_cast<u16>(frame.number - current_.number);
  const u32 missing = state_.has_last && jump ? std::min(jump - 1, kFramesPerSecond) : 0;
  for (u32 i = 0; i < ArbiterFrame::kChannelCount; ++i) {
    const u32 before = current_.channels[i].is_flagged ? missing : 0;
    state_.bins.add_invalid_samples(i, frame.channels[i].is_flagged + before);
  }
  const ArbiterFrame last = std::exchange(current_, frame);
  result_.reset();
  has_full_second_ended_ = false;
  for (u32 i = 0; i < missing; ++i) {
    state_.bins.add_missing_sample();
    std::copy(std::begin(last.channels), std::end(last.channels), current_.channels);
    std::fill(std::begin(current_.motion), std::end(current_.motion),
              last.motion[ArbiterFrame::kMotionSampleCount - 1]);
    process_current_frame();
  }
  current_ = frame;
  process_current_frame();
  state_.has_last = true;
  return missing;
}

// Advances by one frame with the values in `current_`.
void VarianceArbiter::process_current_frame() {
  ++state_.warm_up;
  if (current_.skips_network) {
    // The earlier heart rate must not be selected as a new result, neither now nor after the light has returned.
    estimate_.confidence = -1;
    state_.warm_up = 0;
  }
  state_.bins.count_frame(kFramesPerSecond);
  if (current_.time - last_frame_time_ > kMaxFrameGapTicks) variance_tracker_reset();
  last_frame_time_ = current_.time;

  const auto& [x, y, z] = current_.activity;
  flags_ =
      state_.tracker.variance_tracker_step(current_.has_wear_sample ? x : std::max({x, y, z}), estimate_);
  has_full_second_ended_ |= (flags_ & VarianceTracker::kFullSecondEnded) != 0;
  has_updated_watch_worn_score_ = current_.has_wear_sample && ++wear_frames_ % kWearSampleInterval == 0;
  if (has_updated_watch_worn_score_) wear_.push(y);

  is_strong_ = false;
  if (!current_.skips_network) {
    add_network_input();
    update_signal_quality();
  }
  if (flags_ & VarianceTracker::kHalfSecondEnded && motion() >= VarianceTracker::kMaxRestMotion)
    ++state_.motion_count;
  if (flags_ & VarianceTracker::kWindowClosed) result_ = make_result();
}

// The network expects four rows per frame. The frame's light values are repeated in each of them.
void VarianceArbiter::add_network_input() {
  for (u32 i = 0; i < ArbiterFrame::kMotionSampleCount; ++i, ++rows_) {
    for (u32 channel = 0; channel < ArbiterFrame::kChannelCount; ++channel) {
      const auto& [dark, lit, is_flagged] = current_.channels[channel];
      light_[rows_][channel] = (lit - dark) / kLightScale;
    }
    axes_[rows_] = current_.motion[i];
  }
  if (rows_ < kNetworkInputRowCount) return;
  rows_ = 0;
  for (auto& row : light_)
    for (u32 channel = 0; channel < ArbiterFrame::kChannelCount; ++channel) {
      LightSignalFilter& filter = light_filters_[channel];
      row[channel] = filter.low_pass.step(filter.high_pass.step(row[channel]));
    }
  run_network();
}

void VarianceArbiter::run_network() {
  std::memcpy(nn_blob_data(network_, kLightInput), light_, sizeof light_);
  std::memcpy(nn_blob_data(network_, kMotionInput), axes_, sizeof axes_);
  if (state_.warm_up == kWarmUpFrames) {
    for (u32 i = 0; i < kRecurrentStateCount; ++i)
      std::ranges::fill(nn_blob_by_index(network_, kRecurrentStates + i), 0);
  } else if (state_.warm_up > kWarmUpFrames) {
    copy_recurrent_states();
  }
  nn_layers_run(network_);
  if (state_.warm_up < kWarmUpFrames) return;
  const std::span<float> shares = nn_blob_by_index(network_, kHeartRateProbabilities);
  const auto largest = std::max_element(shares.begin(), shares.end());
  estimate_ = {.heart_rate = kLowestHeartRate + static_cast<u32>(largest - shares.begin()),
               .confidence = static_cast<s32>(*largest * 100)};
}

// The new states may overlap the old states of other layers, so all are copied out before any is written.
void VarianceArbiter::copy_recurrent_states() {
  float* at = recurrent_states_;
  for (u32 i = 0; i < kRecurrentStateCount; ++i)
    at = std::ranges::copy(nn_blob_by_index(network_, kNewRecurrentStates + i), at).out;
  at = recurrent_states_;
  for (u32 i = 0; i < kRecurrentStateCount; ++i) {
    const std::span<float> state = nn_blob_by_index(network_, kRecurrentStates + i);
    std::copy_n(at, state.size(), state.begin());
    at += state.size();
  }
}

void VarianceArbiter::update_signal_quality() {
  float light = 0, darkness = 0;
  for (const auto& [dark, lit, is_flagged] : current_.channels) {
    light += 0.5f * (lit - dark);
    darkness += 0.5f * dark;
  }
  state_.quality.add(light, darkness);
  is_strong_ = state_.quality.is_strong();
}

ArbiterResult VarianceArbiter::make_result() {
  constexpr u8 kMinConfidence = 21;
  return result_for_window(
      {.tracker = state_.tracker,
       .tracker_flags = current_.skips_network ? flags_ & ~VarianceTracker::kWindowHasEstimate : flags_,
       .latest = estimate_,
       .start = start_,
       .end = current_.time,
       .sample_flags = state_.bins.flags(),
       .is_strong = is_strong_,
       .motion_count = std::exchange(state_.motion_count, u8{0}),
       .wear_score = wear_.value(),
       .min_confidence = kMinConfidence});
}
