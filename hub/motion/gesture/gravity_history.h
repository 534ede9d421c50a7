// The direction of gravity during the last 1.2 seconds. Its statistics are updated with each sample, so that their cost
// does not depend on the length of the history.
#pragma once
#include "hub/motion/maths/vector_window.h"

class GravityHistory : public QVRRingBuffer<Vector3, 120> {
 public:
  static constexpr u32 kRecentSampleCount = 20, kInitialSampleCount = 35;

  constexpr void push(Vector3 gravity) {
    if (is_full()) remove_oldest();
    if (count() < kInitialSampleCount) first_.add(gravity);
    if (count() >= kRecentSampleCount) recent_.remove(at(count() - kRecentSampleCount));
    recent_.add(gravity);
    all_.add(gravity);
    if (!count() || gravity.y > at(peak_).y) peak_ = count();
    QVRRingBuffer::push(gravity);
  }
  constexpr void clear() {
    QVRRingBuffer::clear();
    all_ = recent_ = first_ = {};
    peak_ = 0;
  }

  const VectorSums& all() const { return all_; }
  const VectorSums& recent() const { return recent_; }  // sums of the last 20 samples
  const VectorSums& first() const { return first_; }    // sums of the first 35 samples
  // Returns the index of the largest y value, or of the earliest one if there are several.
  constexpr u32 peak() const { return peak_; }

 private:
  constexpr void remove_oldest() {
    const Vector3 oldest = at(0);
    all_.remove(oldest);
    first_.remove(oldest);
    first_.add(at(kInitialSampleCount));
    drop_oldest();
    peak_ = peak_ ? peak_ - 1 : argMax(1, 0);
  }

  VectorSums all_, recent_, first_;
  u32 peak_ = 0;
};
