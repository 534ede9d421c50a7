#include "sense/variants/second_generation/heart_rate/drossel/variability.h"

#include <algorithm>
#include <cmath>

namespace {
float deviation(std::span<const float> values) {
  if (values.size() < 2) return 0;
  const float count = static_cast<float>(values.size());
  float sum = 0, squares = 0;
  for (const float value : values) sum += value;
  for (const float value : values) squares += (value - sum / count) * (value - sum / count);
  return std::sqrt(squares / (count - 1));
}
}  // namespace

float beat_variability(const BeatIntervals& sorted) {
  constexpr float kMilliseconds = 1000.f / DrosselBeats::kSamplesPerSecond;  // duration of a sample
  const auto end = std::ranges::find_if(sorted, [](float interval) { return interval <= 0; });
  const std::span intervals(sorted.begin(), end);
  const std::size_t count = intervals.size();
  if (count < 2) return 0;
  const float median = (intervals[(count - 1) / 2] + intervals[count / 2]) / 2,
              most = 2 * deviation(intervals);
  const auto first = std::ranges::lower_bound(intervals, median - most),
             last = std::ranges::upper_bound(intervals, median + most);
  return deviation({first, last}) * kMilliseconds;
}
