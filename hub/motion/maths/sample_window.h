// The last samples of a signal, with statistics that are computed on demand. If they are needed after every sample,
// QVRWindowStats is faster.
#pragma once
#include "hub/motion/maths/order.h"

struct SampleStatistics {
  float mean = 0, variance = 0;
};

template <u32 kCapacity>
class QVRSampleWindow {
 public:
  constexpr void push(float value) {
    samples_.push(value);
    dirty_ = true;
  }
  constexpr void clear() {
    samples_.clear();
    dirty_ = true;
  }

  constexpr float at(u32 i) const { return samples_.at(i); }
  constexpr u32 count() const { return samples_.count(); }
  constexpr bool is_full() const { return samples_.is_full(); }
  constexpr const QVRRingBuffer<float, kCapacity>& samples() const { return samples_; }

  constexpr float mean() const { return statistics().mean; }
  constexpr float variance() const {
    return statistics().variance;
  }  // 0 if there are fewer than three samples
  constexpr const SampleStatistics& statistics() const {
    if (dirty_) refresh();
    return spread_;
  }

  // Returns a percentile of the samples.
  float percentile(u32 percent) const {
    if (!count()) return 0;
    return nth_smallest(samples_.storage().first(count()), (count() - 1) * percent / 100);
  }
  float meanAbsDeviation(float centre) const {
    float sum = 0;
    for (u32 i = 0; i < count(); ++i) sum += std::fabs(at(i) - centre);
    return sum / static_cast<float>(count());
  }
  // Returns how often consecutive samples are on different sides of `level`.
  u32 count_crossings(float level) const {
    u32 count_crossings = 0;
    for (u32 i = 1; i < count(); ++i) count_crossings += (at(i - 1) > level) != (at(i) > level);
    return count_crossings;
  }

  enum TimeFeature {
    kMedianCrossings,
    kPercentile10,
    kMedian,
    kVariation,
    kMeanAbsoluteDeviation,
    kTimeFeatureCount
  };
  void timeFeatures(float (&out)[kTimeFeatureCount]) const {
    const float median = percentile(50);
    out[kMedianCrossings] = static_cast<float>(count_crossings(median));
    out[kPercentile10] = percentile(10);
    out[kMedian] = median;
    out[kVariation] = mean() == 0 ? 1000 : std::sqrt(variance()) / mean();
    out[kMeanAbsoluteDeviation] = meanAbsDeviation(median);
  }

 private:
  constexpr void refresh() const {
    dirty_ = false;
    const u32 n = count();
    spread_ = {};
    if (!n) return;
    spread_.mean = samples_.mean();
    if (n >= 3) spread_.variance = samples_.meanSquaredDeviation(0, n, spread_.mean);
  }

  mutable bool dirty_ = true;
  mutable SampleStatistics spread_;
  QVRRingBuffer<float, kCapacity> samples_;
};

// Returns the mean of `n` samples from `start` on; `scale` must be 1 / n.
template <u32 kCapacity>
constexpr float QVR_window_range_mean(const QVRSampleWindow<kCapacity>& window, s32 start, s32 n,
                                      float scale) {
  return n > 0 ? scale * window.samples().sum(start, start + n) : 0;
}
template <u32 kCapacity>
constexpr float QVR_window_range_sq_dev(const QVRSampleWindow<kCapacity>& window, s32 start, s32 n,
                                        float from, float scale) {
  float sum = 0;
  for (s32 i = start; i < start + n; ++i) {
    const float d = window.at(i) - from;
    sum += scale * (d * d);
  }
  return sum;
}
template <u32 kCapacity>
constexpr float QVR_window_range_variance(const QVRSampleWindow<kCapacity>& window, s32 start, s32 n,
                                          float scale) {
  return QVR_window_range_sq_dev(window, start, n, QVR_window_range_mean(window, start, n, scale), scale);
}
// Computes the statistics of the last 16 samples. Leaves `out` unchanged if there are fewer.
template <u32 kCapacity>
constexpr void QVR_window_last16(const QVRSampleWindow<kCapacity>& window, SampleStatistics& out) {
  constexpr s32 kNewest = 16;
  const s32 start = static_cast<s32>(window.count()) - kNewest;
  if (start < 0) return;
  out.mean = QVR_window_range_mean(window, start, kNewest, 1.f / kNewest);
  out.variance = QVR_window_range_sq_dev(window, start, kNewest, out.mean, 1.f / kNewest);
}

// The recent samples of a sensor with three axes.
struct QVRAxisWindows {
  static constexpr u32 kSampleCount = 256;
  using Window = QVRSampleWindow<kSampleCount>;

  u64 timestamp = 0;  // time of the newest sample
  u32 rateHz;
  Window axes[3]{};

  constexpr explicit QVRAxisWindows(u32 rate) : rateHz(rate) {}

  constexpr void push(Vector3 sample) {
    for (u32 axis = 0; axis < 3; ++axis) axes[axis].push(sample[axis]);
  }
  constexpr void push(float x, float y, float z, u64 time) {
    push({x, y, z});
    timestamp = time;
  }
  constexpr u32 count() const { return axes[0].count(); }
  constexpr bool is_full() const { return axes[0].is_full(); }
  constexpr Vector3 means() const { return {axes[0].mean(), axes[1].mean(), axes[2].mean()}; }
  constexpr Vector3 variances() const { return {axes[0].variance(), axes[1].variance(), axes[2].variance()}; }
  constexpr Vector3 sample(u32 i) const { return {axes[0].at(i), axes[1].at(i), axes[2].at(i)}; }

  // Projects the samples onto a direction. The windows must be full.
  constexpr void project(Vector3 direction, Window& to) const {
    for (u32 i = 0; i < kSampleCount; ++i) to.push(dot(direction, sample(i)));
  }
  constexpr void projectOntoMean(Window& to) const { project(means(), to); }
};
