// Where gravity pulled in the last second or so. What is known of it costs each sample the same, however long that is.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

// Mean and variance of vectors that come and go.
class VectorSums {
 public:
  constexpr void add(Vector3 v, double sign = 1) {
    for (u32 axis = 0; axis < 3; ++axis) {
      const double value = v[axis];
      sums_[axis] += sign * value;
      squares_[axis] += sign * value * value;
    }
    count_ += sign;
  }
  constexpr void remove(Vector3 v) { add(v, -1); }

  constexpr Vector3 mean() const {
    Vector3 mean;
    for (u32 axis = 0; axis < 3; ++axis) mean[axis] = static_cast<float>(sums_[axis] / count_);
    return mean;
  }
  constexpr Vector3 variance() const {
    Vector3 variance;
    for (u32 axis = 0; axis < 3; ++axis) {
      const double mean = sums_[axis] / count_;
      variance[axis] = static_cast<float>(std::max(squares_[axis] / count_ - mean * mean, 0.0));
    }
    return variance;
  }

 private:
  double sums_[3]{}, squares_[3]{}, count_ = 0;
};

template <u32 kCapacity>
class VectorWindow : public QVRRingBuffer<Vector3, kCapacity> {
 public:
  constexpr void push(Vector3 v) {
    if (this->is_full()) sums_.remove(this->at(0));
    sums_.add(v);
    QVRRingBuffer<Vector3, kCapacity>::push(v);
  }
  constexpr void clear() { *this = {}; }
  constexpr Vector3 mean() const { return sums_.mean(); }
  constexpr Vector3 variance() const { return sums_.variance(); }

 private:
  VectorSums sums_;
};

class GravityHistory : public QVRRingBuffer<Vector3, 120> {
 public:
  static constexpr u32 kRecent = 20, kFirst = 35;

  constexpr void push(Vector3 gravity) {
    if (is_full()) forget_oldest();
    if (count() < kFirst) first_.add(gravity);
    if (count() >= kRecent) recent_.remove(at(count() - kRecent));
    recent_.add(gravity);
    all_.add(gravity);
    if (!count() || gravity.y > at(peak_).y) peak_ = count();
    QVRRingBuffer::push(gravity);
  }
  constexpr void clear() { *this = {}; }

  const VectorSums& all() const { return all_; }
  const VectorSums& recent() const { return recent_; }  // the last 20
  const VectorSums& first() const { return first_; }    // the first 35
  constexpr u32 peak() const { return peak_; }          // of y, the earliest

 private:
  constexpr void forget_oldest() {
    const Vector3 oldest = at(0);
    all_.remove(oldest);
    first_.remove(oldest);
    first_.add(at(kFirst));
    drop_oldest();
    peak_ = peak_ ? peak_ - 1 : argMax(1, 0);
  }

  VectorSums all_, recent_, first_;
  u32 peak_ = 0;
};
