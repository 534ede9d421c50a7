// Mean and variance: of all values so far (Welford), and of the last values (QVRWindowStats).
#pragma once
#include "hub/motion/maths/ring_buffer.h"

struct RunningVariance {
  u64 n = 0;
  float mean = 0, m2 = 0;  // the variance is m2 / n
};
constexpr void welfordUpdate(RunningVariance& seen, float x) {
  const float d = x - seen.mean;
  seen.mean += d / static_cast<float>(++seen.n);
  seen.m2 += d * (x - seen.mean);
}

// Statistics of the last values. Adding a value takes the same time for any length of the window.
template <u32 kCapacity>
class QVRWindowStats {
 public:
  constexpr void push(float value) {
    const double v = value, oldest = values_.is_full() ? values_.at(0) : 0;
    sum_ += v - oldest;
    squares_ += v * v - oldest * oldest;
    values_.push(value);
    dirty_ = true;
  }
  constexpr void reset() { *this = {}; }

  constexpr float mean() const {
    refresh();
    return mean_;
  }
  constexpr float variance() const {
    refresh();
    return variance_ > 0 ? variance_ : 0;
  }
  constexpr float sum() const { return static_cast<float>(sum_); }
  constexpr float newest() const { return values_.newest(); }
  constexpr u32 count() const { return values_.count(); }
  static constexpr u32 capacity() { return kCapacity; }
  constexpr bool is_full() const { return values_.is_full(); }
  constexpr const QVRRingBuffer<float, kCapacity>& values() const { return values_; }

 private:
  constexpr void refresh() const {
    if (!dirty_) return;
    dirty_ = false;
    const float sum = static_cast<float>(sum_), squares = static_cast<float>(squares_);
    const u32 n = count();
    mean_ = n >= 2 ? sum / static_cast<float>(n) : sum;
    variance_ = n >= 2 ? (squares - mean_ * sum) / static_cast<float>(n) : 0;
  }

  mutable bool dirty_ = false;
  mutable float mean_ = 0, variance_ = 0;
  double sum_ = 0, squares_ = 0;
  QVRRingBuffer<float, kCapacity> values_;
};
