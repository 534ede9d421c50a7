#include "sense/optical/features/channel_feature.h"

#include <array>
#include <cmath>
#include <numbers>

#include "common/constant_maths.h"

namespace {
constexpr u32 kCoefficientsPerSection = 5;

// Butterworth band-pass filters for the pulse, from 0.5 to 5 Hz.
using FilterCoefficients = std::array<float, 3 * kCoefficientsPerSection>;
consteval FilterCoefficients design_pulse_filter(double rate) {
  constexpr double kMinFrequency = 0.5, kMaxFrequency = 5;
  FilterCoefficients coefficients{};
  u32 at = 0;
  const auto add = [&](double frequency, double quality, bool passes_high) {
    const double k = constant::tan(std::numbers::pi * frequency / rate), norm = 1 / (1 + k / quality + k * k);
    const double outer = (passes_high ? 1 : k * k) * norm;
    for (const double value : {outer, passes_high ? -2 * outer : 2 * outer, outer, 2 * (k * k - 1) * norm,
                               (1 - k / quality + k * k) * norm})
      coefficients[at++] = static_cast<float>(value);
  };
  add(kMinFrequency, std::numbers::sqrt2 / 2, true);
  add(kMaxFrequency, 0.5411961, false);
  add(kMaxFrequency, 1.3065630, false);
  return coefficients;
}

struct SampleRateSettings {
  u32 rate;
  ChannelFeatureExtractor::Window window;
  FilterCoefficients filter;
};
constexpr SampleRateSettings kSampleRateSettings[] = {
    {64, {512, 400}, design_pulse_filter(64)},
    {128, {1024, 800}, design_pulse_filter(128)},
    {256, {2048, 1000}, design_pulse_filter(256)},
    {0, {256, 200}, design_pulse_filter(32)}};  // used for all other rates

const SampleRateSettings& settings_for_rate(u32 rate) {
  const SampleRateSettings* found = kSampleRateSettings;
  while (found->rate && found->rate != rate) ++found;
  return *found;
}
}  // namespace

ChannelFeatureExtractor::Window ChannelFeatureExtractor::window_for(u32 rate) {
  return settings_for_rate(rate).window;
}

void ChannelFeatureExtractor::configure(u32 rate) {
  const SampleRateSettings& wanted = settings_for_rate(rate);
  rate_ = rate;
  window_ = wanted.window;
  count_ = -window_.warm_up;
  filter_.emplace(reinterpret_cast<const float(&)[3 * kCoefficientsPerSection]>(wanted.filter));
}

void ChannelFeatureExtractor::Extremes::add(float value) {
  if (count == kMaxExtremes) return;
  sum += value;
  ++count;
}

void ChannelFeatureExtractor::add_filtered_value(float value) {
  const auto [before, middle] = last_;
  if (before < middle && middle > value) sums_.peaks.add(middle);
  if (before > middle && middle < value) sums_.valleys.add(middle);
  sums_.filtered += value;
  sums_.squares += value * value;
}

ChannelFeatures ChannelFeatureExtractor::finish(const OpticalSample& sample) const {
  const float frames = static_cast<float>(window_.frames), mean = sums_.filtered / frames;
  const float variance = sums_.squares / frames - mean * mean;
  return {.time = 0,
          .enabled = 0,
          .running = 0,
          .mark = sample.mark,
          .rate = sample.rate,
          .current = sample.current,
          .photodiodes = static_cast<u8>(photodiode_mask(sample)),
          .light = static_cast<u8>(led_mask(sample)),
          .gain = sample.gain,
          .motion = float_to_q_sat(24, sums_.motion.max_axis_variance()),
          .mean_difference = static_cast<s32>(sums_.difference / frames),
          .mean_second = static_cast<s32>(sums_.second / frames),
          .deviation = static_cast<u32>(variance > 0 ? std::sqrt(variance) : 0),
          .amplitude = static_cast<s32>(sums_.peaks.mean() - sums_.valleys.mean()),
          .temperature = 0,
          .flagged_frames = sums_.flagged};
}

std::optional<ChannelFeatures> ChannelFeatureExtractor::add(const OpticalSample& sample,
                                                            const std::optional<Acceleration>& acceleration) {
  if (sample.flags == kSampleMissing) return {};
  if (sample.rate != rate_ || sample.flags == kSampleSaturated) configure(sample.rate);
  if (sample.flags == kSampleSaturated) return {};
  if (count_ == 0) sums_ = {};
  const float first = static_cast<float>(sample.value), second = static_cast<float>(sample.second_value);
  const float filtered = filter_->step(first - second);
  if (count_ >= 0) {
    sums_.difference += first - second;
    sums_.second += second;
    sums_.flagged = static_cast<u16>(sums_.flagged + (sample.flags != 0));
    add_filtered_value(filtered);
    if (acceleration) sums_.motion.add(*acceleration);
  }
  last_[0] = last_[1];
  last_[1] = filtered;
  if (++count_ < window_.frames) return {};
  count_ = 0;
  return finish(sample);
}
