// Calculates how much the wrist's acceleration varies in a window of frames.
#pragma once
#include <algorithm>
#include <array>

#include "sense/optical/frame.h"

using Acceleration = std::array<float, 3>;  // in g
inline Acceleration acceleration_of(const MotionSample& motion) {
  constexpr float kUnit = 1.f / 65536;
  return {static_cast<float>(motion.x) * kUnit, static_cast<float>(motion.y) * kUnit,
          static_cast<float>(motion.z) * kUnit};
}

class MotionVariance {
 public:
  void add(const Acceleration& acceleration) {
    ++count_;
    for (std::size_t i = 0; i < axes_.size(); ++i) {
      const float distance = acceleration[i] - axes_[i].mean;
      axes_[i].mean += distance / static_cast<float>(count_);
      axes_[i].squares += distance * (acceleration[i] - axes_[i].mean);
    }
  }
  // Returns the largest variance of an axis, in g^2: the sum of its squared deviations, divided by the number of samples
  // minus `correction`.
  float largest(u32 correction = 1) const {
    if (count_ < 2) return 0;
    return std::ranges::max(axes_, {}, &Axis::squares).squares / static_cast<float>(count_ - correction);
  }

 private:
  struct Axis {
    float mean = 0, squares = 0;  // `squares`: sum of the squared deviations from the mean
  };
  std::array<Axis, 3> axes_{};
  u32 count_ = 0;
};
