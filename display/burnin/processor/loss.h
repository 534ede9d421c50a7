// What a subpixel's history has cost it, and what makes up for it.
#pragma once
#include <algorithm>
#include <array>
#include <vector>

#include "display/burnin/parameters.h"

constexpr u32 kHighestLoss = 4000;  // in hundredths of a per cent

enum class BicLossModel { own, common };  // the colour's, or that for all

u32 bic_loss(const BicParams& params, u32 history, u32 channel, BicLossModel model = BicLossModel::own);

float bic_gain(const BicParams& params, u32 history, u32 channel);  // beyond 1
constexpr bool are_bic_gains(const std::array<double, 3>& gains) {  // whoever says so
  return std::ranges::all_of(gains, [](double gain) { return gain >= 0 && gain <= 1; });
}
u32 bic_gain_sample(const BicParams& params, float gain);           // as compensation maps have it

// The samples of many histories: powers take long, so it is found out once where each sample begins.
class BicGainSteps {
 public:
  BicGainSteps(const BicParams& params, u32 channel, u32 highest_history);
  u32 operator()(u32 history) const {
    u32 sample = near_[history >> shift_];
    while (history >= starts_[sample + 1]) ++sample;
    return sample;
  }

 private:
  static constexpr u32 kNearBits = 10;

  std::vector<u64> starts_;  // the first history of each sample, then 2^32, which no history reaches
  u32 shift_;
  std::vector<u16> near_ =
      std::vector<u16>(1 << kNearBits);  // a sample at or before the history's, by its first bits
};
