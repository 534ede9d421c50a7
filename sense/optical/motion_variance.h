// Calculates how much the wrist's acceleration varies in a window of frames.
#pragma once
#include <algorithm>
#include <array>

#include "sense/accelerometer/accelerometer.h"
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
    for (std::size_t i = 0; i < axes_.size(); ++i) running_stats_update(&axes_[i], acceleration[i]);
  }
  // Returns the largest variance of an axis, in g^2: the sum of its squared deviations, divided by the number of samples
  // minus `correction`.
  float max_axis_variance(u32 correction = 1) const {
    const auto [count, mean, m2] = std::ranges::max(axes_, {}, &accel_running_stats::m2);
    return count < 2 ? 0 : m2 / static_cast<float>(count - correction);
  }

 private:
  std::array<accel_running_stats, 3> axes_{};
};
