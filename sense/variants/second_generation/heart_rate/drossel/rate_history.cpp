#include "sense/variants/second_generation/heart_rate/drossel/rate_history.h"

#include <algorithm>

void RecentHeartRates::add(u32 heart_rate) {
  const u8 rate = static_cast<u8>(std::min(heart_rate, kMaxHeartRate));
  --counts_[rates_[next_]];
  ++counts_[rate];
  rates_[next_] = rate;
  next_ = (next_ + 1) % kLength;
  ++added_;
}

float RecentHeartRates::median() const {
  const u32 known = kLength - counts_[0];
  u32 before = 0, lower = 0;  // `before`: number of entries below `rate`; `lower`: the highest of them
  for (u32 rate = 1; rate <= kMaxHeartRate; ++rate) {
    if (!counts_[rate]) continue;
    const bool is_between = 2 * before == known;
    before += counts_[rate];
    if (2 * before > known)
      return is_between ? static_cast<float>(lower + rate) / 2 : static_cast<float>(rate);
    lower = rate;
  }
  return 0;
}

float RecentHeartRates::irregularity(u32 heart_rate) const {
  constexpr u32 kSettled = 60;
  constexpr float kTolerance = 5;
  const float rate = static_cast<float>(heart_rate), middle = median();
  if (added_ <= kSettled || middle <= 0) return 0;
  if (middle < rate - kTolerance) return std::min((rate - kTolerance) / middle - 1, 1.f);
  if (middle > rate + kTolerance) return std::min(middle / (rate + kTolerance) - 1, 1.f);
  return 0;
}
