// First-order low-pass filters for vectors.
#pragma once
#include "hub/motion/maths/vector.h"

class QVRLowPassFilter3 {
 public:
  // Restarts the filter. Both times are in seconds; a time constant of 0 disables the filter.
  void configure(float time_constant, float interval) {
    *this = {};
    set_time_constant(time_constant, interval);
  }
  // Changes the time constant without a restart of the filter.
  void set_time_constant(float time_constant, float interval) {
    alpha_ = time_constant == 0 ? 1 : 1 - std::exp(-interval / time_constant);
  }
  constexpr void restart() {
    count_ = 0;
    state_ = {};
  }
  // Continues from a known state. Without this call, the filter begins with the plain average of its first three
  // values.
  constexpr void set_state(Vector3 state) {
    count_ = kInitialAverageCount;
    state_ = state;
  }
  constexpr Vector3 update(Vector3 input) {
    if (count_ < kInitialAverageCount) {
      const auto seen = static_cast<float>(count_++);
      state_ = (seen * state_ + input) / (seen + 1);
    } else {
      state_ += alpha_ * (input - state_);
    }
    return state_;
  }
  constexpr Vector3 state() const { return state_; }

 private:
  static constexpr s32 kInitialAverageCount = 3;

  s32 count_ = 0;
  float alpha_ = 1;
  Vector3 state_;
};

// A low-pass filter whose updateAndTick() returns true for every `factor`-th value.
struct QVRDecimatedLowPass3 : QVRLowPassFilter3 {
  u64 factor = 1, countdown = 1;

  constexpr bool updateAndTick(Vector3 input) {
    update(input);
    if (--countdown) return false;
    countdown = factor;
    return true;
  }
  constexpr void restart() {
    QVRLowPassFilter3::restart();
    countdown = factor;
  }
};

struct ClampedLinearMap {
  float lo, hi, gain, offset;
};
inline float clampMap(const ClampedLinearMap& map, float x) {
  return std::fmin(std::fmax(map.gain * x + map.offset, map.lo), map.hi);
}
