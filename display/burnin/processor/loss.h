// Calculates the loss of light of a subpixel from its history, and the gain that compensates for it.
#pragma once
#include <algorithm>
#include <array>
#include <vector>

#include "display/burnin/parameters.h"

constexpr u32 kMaxLoss = 4000;  // in units of 0.01 %

enum class BicLossModel {
  colour_parameters,
  common_parameters
};  // parameters of the colour, or common parameters for all colours

u32 bic_loss(const BicParams& params, u32 history, u32 channel,
             BicLossModel model = BicLossModel::colour_parameters);

float bic_gain(const BicParams& params, u32 history, u32 channel);  // returns the gain minus 1
// Returns whether all values are between 0 and 1. Like the results of `bic_gain`, they are gains minus 1.
constexpr bool are_valid_bic_gains(const std::array<double, 3>& gains) {
  return std::ranges::all_of(gains, [](double gain) { return gain >= 0 && gain <= 1; });
}
// Converts the gain to a sample of a compensation map.
u32 bic_gain_sample(const BicParams& params, float gain);

// Converts the history of many subpixels to samples of a compensation map. The results are those of `bic_gain` and
// `bic_gain_sample`, but these functions need slow exponential functions. So the constructor uses them only to find the
// history value at which each sample value begins.
class BicGainSampler {
 public:
  BicGainSampler(const BicParams& params, u32 channel, u32 highest_history);
  u32 operator()(u32 history) const {
    u32 sample = near_[history >> shift_];
    while (history >= starts_[sample + 1]) ++sample;
    return sample;
  }

 private:
  static constexpr u32 kSearchIndexBits = 10;

  // For each sample value, the lowest history value that results in this sample value. The last element is 2^32.
  std::vector<u64> starts_;
  u32 shift_;
  // Speeds up the search in `starts_`. The index consists of the upper bits of a history value; the element is the
  // sample value with which the search begins.
  std::vector<u16> near_ = std::vector<u16>(1 << kSearchIndexBits);
};
