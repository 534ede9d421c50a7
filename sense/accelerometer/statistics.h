// Calculates the variance of the acceleration over the latest blocks of samples, and removes gravity and vibration from
// the acceleration's magnitude by a band-pass filter.
#pragma once
#include <algorithm>
#include <cmath>

#include "common/types.h"

constexpr u32 kAccelStatisticsBlockCount = 5;

struct BlockSampleCounts {
  u32 current, previous[kAccelStatisticsBlockCount], total;

  u32 close() {  // returns the number of samples in the window
    total += current - previous[kAccelStatisticsBlockCount - 1];
    std::shift_right(previous, previous + kAccelStatisticsBlockCount, 1);
    previous[0] = current;
    current = 0;
    return total;
  }
};

struct AxisWindow {
  struct Sums {
    float values, squares;
  };
  Sums current, previous[kAccelStatisticsBlockCount];

  void add(float value) {
    current.values += value;
    current.squares += value * value;
  }
  // Completes a block and returns the variance over the window. The blocks are added up anew each time, because rounding
  // errors would accumulate in a running total.
  float close(u32 samples) {
    std::shift_right(previous, previous + kAccelStatisticsBlockCount, 1);
    previous[0] = current;
    current = {};
    Sums total{};
    for (const auto& [values, squares] : previous) {
      total.values += values;
      total.squares += squares;
    }
    if (samples < 2) return 0;
    const float count = static_cast<float>(samples);
    return std::fabs((total.squares - total.values * total.values / count) / (count - 1));
  }
};

struct MagnitudeFilter {
  float state[2][2];

  float step(float value) {
    constexpr float kFeedback[2][2] = {{-1.9585309f, 0.9597079f}, {-1.7178446f, 0.7634886f}};
    for (u32 i = 0; i < 2; ++i) {
      const float output = value + state[i][0];
      state[i][0] = -kFeedback[i][0] * output + state[i][1];
      state[i][1] = -value - kFeedback[i][1] * output;
      value = output;
    }
    return value;
  }
};
