#include "hub/motion/fall/jolts.h"

#include <algorithm>
#include <numeric>

float evenness_of(std::span<const float> changes) {
  constexpr u32 kBlock = 5;
  float reciprocals = 0;
  for (u32 i = 0; i + kBlock <= changes.size(); i += kBlock) {
    const float sum = std::accumulate(&changes[i], &changes[i] + kBlock, 0.f);
    if (sum > 0) reciprocals += kBlock / sum;
  }
  return static_cast<float>(changes.size() / kBlock) / reciprocals;
}

float min_autocorrelation(std::span<const float> changes) {
  constexpr u32 kLags = 15;
  const auto correlation = [&](u32 lag) {
    return std::inner_product(changes.begin() + lag, changes.end(), changes.begin(), 0.f);
  };
  const float all = correlation(0);
  float least = 1;
  for (u32 lag = 1; lag < kLags; ++lag) least = std::min(least, correlation(lag) / all);
  return least;
}

float relative_deviation(std::span<const float> changes) {
  const float floor = 0.4f * *std::ranges::max_element(changes);
  // Returns the mean of `value(i)` for the positions i of the large changes, weighted by their sizes.
  const auto weighted_mean = [&](auto value) {
    float weights = 0, sum = 0;
    for (u32 i = 0; i < changes.size(); ++i) {
      if (changes[i] <= floor) continue;
      weights += changes[i];
      sum += value(static_cast<float>(i)) * changes[i];
    }
    return sum / std::max(weights, 1e-7f);
  };
  const float middle = weighted_mean([](float i) { return i; });
  return weighted_mean([=](float i) { return (i - middle) * (i - middle); });
}
