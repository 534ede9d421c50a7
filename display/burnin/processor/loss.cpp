#include "display/burnin/processor/loss.h"

#include <algorithm>
#include <bit>
#include <cmath>

u32 bic_loss(const BicParams& params, u32 history, u32 channel, BicLossModel model) {
  const bool is_common = model == BicLossModel::common_parameters;
  const float time = is_common ? params.common_time : params.ageing_time[channel];
  const float exponent = is_common ? params.common_exponent : params.ageing_exponent[channel];
  const float age = params.unit * static_cast<float>(history) / time;
  const float loss = std::clamp(1 - std::exp(-std::pow(age, exponent)), 0.0f, 0.4f);
  return static_cast<u32>(std::floor(loss * 10'000 + 0.5f));
}

float bic_gain(const BicParams& params, u32 history, u32 channel) {
  const float age = params.unit / params.ageing_time[channel] * static_cast<float>(history);
  return std::min(std::exp(std::pow(age, params.ageing_exponent[channel])) - 1, params.highest_gain);
}

u32 bic_gain_sample(const BicParams& params, float gain) {
  const float one = static_cast<float>(1u << (params.sample_bits + params.extra_fraction_bits));
  return static_cast<u32>(std::floor(gain * one + 0.5f));
}

BicGainSampler::BicGainSampler(const BicParams& params, u32 channel, u32 highest_history) : starts_{0} {
  const auto sample_of = [&](u32 history) {
    return bic_gain_sample(params, bic_gain(params, history, channel));
  };
  const u32 highest_sample = sample_of(highest_history);
  while (starts_.size() <= highest_sample) {
    u32 below = static_cast<u32>(starts_.back());
    u32 from = highest_history;  // the lowest history value that is known to result in the next sample
    if (sample_of(below) >= starts_.size()) from = below;
    while (from > below + 1) {
      const u32 middle = below + (from - below) / 2;
      (sample_of(middle) >= starts_.size() ? from : below) = middle;
    }
    starts_.push_back(from);
  }
  starts_.push_back(u64{1} << 32);

  const u32 bits = static_cast<u32>(std::bit_width(highest_history));
  shift_ = bits > kSearchIndexBits ? bits - kSearchIndexBits : 0;
  u16 sample = 0;
  for (u32 i = 0; i < near_.size(); ++i) {
    while (u64{i} << shift_ >= starts_[sample + 1]) ++sample;
    near_[i] = sample;
  }
}
