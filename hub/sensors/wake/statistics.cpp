#include "hub/sensors/wake/statistics.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr float kOne = 4096;

// The windows over the latest samples, in the order in which the features list them. The numbers are the lengths of the
// windows in samples.
enum WindowIndex : u32 { k10, k100, k120, k150, k20, k50, k80 };
constexpr u32 kLengths[] = {10, 100, 120, 150, 20, 50, 80};
constexpr u32 kByLength[] = {k10, k20, k50, k80, k100, k120, k150};
constexpr struct {
  u32 a, b;
} kPairs[] = {{k100, k150}, {k10, k100}, {k10, k150}, {k10, k20},  {k10, k50},
              {k20, k100},  {k20, k150}, {k20, k50},  {k50, k100}, {k50, k150}};

// Index of the first feature of each kind. Most kinds have a group of features for each axis.
constexpr u32 kMeans[] = {0, 7, 14}, kMagnitude = 21, kMaxima[] = {22, 29, 36}, kMeanRatios[] = {43, 63, 83},
              kMinima[] = {103, 110, 117}, kDeviationRatios[] = {124, 134, 144}, kPoint = 154;

s16 saturated(double value) { return static_cast<s16>(std::clamp(value, -32768.0, 32767.0)); }
}  // namespace

void MotionStatistics150::add(const std::array<float, 3>& acceleration) {
  float squares = 0;
  for (u32 i = 0; i < axes_.size(); ++i) {
    const s16 value = saturated(kOne * acceleration[i]);
    features_[kPoint + i] = value;
    squares += static_cast<float>(value) * value;
    axes_[i].sum(value);
    update_means(axes_[i], i);
    axes_[i].insert(value);
    update_extremes(axes_[i], i);
  }
  features_[kMagnitude] = saturated(std::sqrt(squares / 3));
}

void MotionStatistics150::interpolate(const std::array<float, 3>& acceleration, u32 points) {
  for (u32 point = 1; point <= points; ++point) {
    std::array<float, 3> between;
    for (u32 i = 0; i < between.size(); ++i)
      between[i] = previous_[i] +
                   (acceleration[i] - previous_[i]) / static_cast<float>(points) * static_cast<float>(point);
    add(between);
  }
  previous_ = acceleration;
}

void MotionStatistics150::Axis::sum(s16 value) {
  count = std::min(count + 1, kMaxHistory);
  for (u32 i = 0; i < kWindows; ++i) {
    const u32 length = kLengths[i];
    const double leaves = count >= length ? history[length - 1] : 0, comes = value;
    windows[i].sum += comes - leaves;
    windows[i].squares += comes * comes - leaves * leaves;
  }
}

void MotionStatistics150::Axis::insert(s16 value) {
  std::copy_backward(history.begin(), history.end() - 1, history.end());
  history[0] = value;
}

void MotionStatistics150::update_means(const Axis& axis, u32 number) {
  constexpr float kMin = 0.0001f;
  constexpr double kMinVariance = 1e-10;
  std::array<double, kWindows> means;
  std::array<float, kWindows> mean_logarithms{}, deviation_logarithms{};
  for (u32 i = 0; i < kWindows; ++i) {
    const double count = std::min(axis.count, kLengths[i]);
    means[i] = axis.windows[i].sum / count;
    features_[kMeans[number] + i] = saturated(means[i]);
    if (i == k80 || i == k120) continue;  // these windows are not compared with the others
    mean_logarithms[i] = std::log(std::fabs(static_cast<float>(means[i])) + kMin);
    const double variance =
        count < 2 ? 0 : (axis.windows[i].squares - count * means[i] * means[i]) / (count - 1);
    const float deviation = variance < kMinVariance ? 0 : static_cast<float>(std::sqrt(variance));
    deviation_logarithms[i] = std::log(kMin + deviation);
  }
  for (u32 i = 0; i < std::size(kPairs); ++i) {
    const auto [a, b] = kPairs[i];
    features_[kMeanRatios[number] + 2 * i] = saturated(kOne * (mean_logarithms[a] - mean_logarithms[b]));
    features_[kMeanRatios[number] + 2 * i + 1] = (means[a] > 0) == (means[b] > 0) ? 1 : -1;
    features_[kDeviationRatios[number] + i] =
        saturated(kOne * (deviation_logarithms[a] - deviation_logarithms[b]));
  }
}

void MotionStatistics150::update_extremes(const Axis& axis, u32 number) {
  s16 least = 32767, most = -32768;
  u32 seen = 0;
  for (const u32 window : kByLength) {
    for (; seen < kLengths[window]; ++seen) {
      least = std::min(least, axis.history[seen]);
      most = std::max(most, axis.history[seen]);
    }
    features_[kMinima[number] + window] = least;
    features_[kMaxima[number] + window] = most;
  }
}
