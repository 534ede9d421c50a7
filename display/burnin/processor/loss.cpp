#include "display/burnin/processor/loss.h"

#include <algorithm>
#include <cmath>

u32 bic_loss(const BicParams& params, u32 history, u32 channel, BicLossModel model) {
  const bool is_common = model == BicLossModel::common;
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
