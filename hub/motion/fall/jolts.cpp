#include "hub/motion/fall/jolts.h"

#include <algorithm>
#include <numeric>

float evenness_of(std::span<const float> steps) {
  constexpr u32 kBlock = 5;
  float reciprocals = 0;
  for (u32 i = 0; i + kBlock <= steps.size(); i += kBlock) {
    const float sum = std::accumulate(&steps[i], &steps[i] + kBlock, 0.f);
    if (sum > 0) reciprocals += kBlock / sum;
  }
  return static_cast<float>(steps.size() / kBlock) / reciprocals;
}

float rhythm_of(std::span<const float> steps) {
  constexpr u32 kLags = 15;
  const auto correlation = [&](u32 lag) {
    return std::inner_product(steps.begin() + lag, steps.end(), steps.begin(), 0.f);
  };
  const float all = correlation(0);
  float least = 1;
  for (u32 lag = 1; lag < kLags; ++lag) least = std::min(least, correlation(lag) / all);
  return least;
}

float spread_of(std::span<const float> steps) {
  const float floor = 0.4f * *std::ranges::max_element(steps);
  float weights = 0, positions = 0, squares = 0;
  for (u32 i = 0; i < steps.size(); ++i) {
    if (steps[i] <= floor) continue;
    const float index = static_cast<float>(i);
    weights += steps[i];
    positions += index * steps[i];
    squares += index * index * steps[i];
  }
  weights = std::max(weights, 1e-7f);
  const float middle = positions / weights;
  return squares / weights - middle * middle;
}
