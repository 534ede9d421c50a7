// Mean and variance of the last vectors. Adding a vector takes the same time for any length of the window.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

// Sums of vectors, from which vectors can be removed again.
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
