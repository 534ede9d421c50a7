#include "hub/sensors/wake/statistics.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr float kFixedPointOne = 4096;

// The windows over the latest samples, in the order in which the features list them. The numbers are the lengths of the
// windows in samples.
enum WindowIndex : u32 {
  k10Samples,
  k100Samples,
  k120Samples,
  k150Samples,
  k20Samples,
  k50Samples,
  k80Samples
};
constexpr u32 kWindowLengths[] = {10, 100, 120, 150, 20, 50, 80};
constexpr u32 kWindowsByAscendingLength[] = {k10Samples,  k20Samples,  k50Samples, k80Samples,
                                             k100Samples, k120Samples, k150Samples};
constexpr struct {
  u32 a, b;
} kComparedWindowPairs[] = {{k100Samples, k150Samples}, {k10Samples, k100Samples}, {k10Samples, k150Samples},
                            {k10Samples, k20Samples},   {k10Samples, k50Samples},  {k20Samples, k100Samples},
                            {k20Samples, k150Samples},  {k20Samples, k50Samples},  {k50Samples, k100Samples},
                            {k50Samples, k150Samples}};

// Index of the first feature of each kind. Most kinds have a group of features for each axis.
constexpr u32 kMeanFeatureIndices[] = {0, 7, 14}, kMagnitudeFeatureIndex = 21,
              kIndicesOfMaximumFeatures[] = {22, 29, 36}, kIndicesOfMeanRatioFeatures[] = {43, 63, 83},
              kIndicesOfMinimumFeatures[] = {103, 110, 117},
              kIndicesOfDeviationRatioFeatures[] = {124, 134, 144}, kAccelerationFeatureIndex = 154;

s16 saturated(double value) { return static_cast<s16>(std::clamp(value, -32768.0, 32767.0)); }
}  // namespace

void AccelerationStatistics::add(const std::array<float, 3>& acceleration) {
  float squares = 0;
  for (u32 i = 0; i < axes_.size(); ++i) {
    const s16 value = saturated(kFixedPointOne * acceleration[i]);
    features_[kAccelerationFeatureIndex + i] = value;
    squares += static_cast<float>(value) * value;
    axes_[i].sum(value);
    update_means(axes_[i], i);
    axes_[i].add_to_history(value);
    update_extremes(axes_[i], i);
  }
  features_[kMagnitudeFeatureIndex] = saturated(std::sqrt(squares / 3));
}

void AccelerationStatistics::interpolate(const std::array<float, 3>& acceleration, u32 points) {
  for (u32 point = 1; point <= points; ++point) {
    std::array<float, 3> between;
    for (u32 i = 0; i < between.size(); ++i)
      between[i] = previous_[i] +
                   (acceleration[i] - previous_[i]) / static_cast<float>(points) * static_cast<float>(point);
    add(between);
  }
  previous_ = acceleration;
}

void AccelerationStatistics::Axis::sum(s16 value) {
  count = std::min(count + 1, kHistoryLength);
  for (u32 i = 0; i < kWindowCount; ++i) {
    const u32 length = kWindowLengths[i];
    const double removed = count >= length ? history[length - 1] : 0, added = value;
    windows[i].sum += added - removed;
    windows[i].squares += added * added - removed * removed;
  }
}

void AccelerationStatistics::Axis::add_to_history(s16 value) {
  std::copy_backward(history.begin(), history.end() - 1, history.end());
  history[0] = value;
}

void AccelerationStatistics::update_means(const Axis& axis, u32 axis_index) {
  constexpr float kMin = 0.0001f;
  constexpr double kMinVariance = 1e-10;
  std::array<double, kWindowCount> means;
  std::array<float, kWindowCount> mean_logarithms{}, deviation_logarithms{};
  for (u32 i = 0; i < kWindowCount; ++i) {
    const double count = std::min(axis.count, kWindowLengths[i]);
    means[i] = axis.windows[i].sum / count;
    features_[kMeanFeatureIndices[axis_index] + i] = saturated(means[i]);
    if (i == k80Samples || i == k120Samples) continue;  // these windows are not compared with the others
    mean_logarithms[i] = std::log(std::fabs(static_cast<float>(means[i])) + kMin);
    const double variance =
        count < 2 ? 0 : (axis.windows[i].squares - count * means[i] * means[i]) / (count - 1);
    const float deviation = variance < kMinVariance ? 0 : static_cast<float>(std::sqrt(variance));
    deviation_logarithms[i] = std::log(kMin + deviation);
  }
  for (u32 i = 0; i < std::size(kComparedWindowPairs); ++i) {
    const auto [a, b] = kComparedWindowPairs[i];
    features_[kIndicesOfMeanRatioFeatures[axis_index] + 2 * i] =
        saturated(kFixedPointOne * (mean_logarithms[a] - mean_logarithms[b]));
    features_[kIndicesOfMeanRatioFeatures[axis_index] + 2 * i + 1] =
        (means[a] > 0) == (means[b] > 0) ? 1 : -1;
    features_[kIndicesOfDeviationRatioFeatures[axis_index] + i] =
        saturated(kFixedPointOne * (deviation_logarithms[a] - deviation_logarithms[b]));
  }
}

void AccelerationStatistics::update_extremes(const Axis& axis, u32 axis_index) {
  s16 least = 32767, most = -32768;
  u32 seen = 0;
  for (const u32 window : kWindowsByAscendingLength) {
    for (; seen < kWindowLengths[window]; ++seen) {
      least = std::min(least, axis.history[seen]);
      most = std::max(most, axis.history[seen]);
    }
    features_[kIndicesOfMinimumFeatures[axis_index] + window] = least;
    features_[kIndicesOfMaximumFeatures[axis_index] + window] = most;
  }
}
