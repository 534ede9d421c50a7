// Estimates the device's vertical movement. The pressure gives the altitude with a delay, and the accelerometer
// measures changes immediately.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/maths/covariance.h"

class VerticalMotionFilter {
 public:
  void add_motion(const LowRateDeviceMotionSample& motion);
  void set_smoothed_pressure(const FilteredPressureSample& entry) { smoothed_pressure_ = entry; }
  std::optional<VerticalMotionSample> add_pressure(const PressureSample& sample);
  // Must be called when the pressures of the following samples are corrected in another way. The filter then continues
  // at the altitude of the next sample, so that the difference does not look like a movement.
  void recalibrate() {
    smoothed_pressure_ = {};
    has_altitude_ = false;
  }

  u64 last_motion_time() const { return last_motion_; }

 private:
  static constexpr u32 kStateCount = 4;
  // Elements of the state; all point upwards, in metres and seconds.
  enum : u32 { kAltitudeIndex, kSpeedIndex, kAccelerationIndex, kBiasIndex };

  void restart(u64 time);
  void predict(float dt);
  void correct_state(float altitude, float acceleration);
  VerticalMotionSample estimate(u64 time) const;

  float state_[kStateCount]{};
  QVRUDCovariance<kStateCount> covariance_{{1, 0.5f, 1, 1e-8f}};
  FilteredPressureSample smoothed_pressure_{};  // determines the initial altitude; time 0: none yet
  bool has_altitude_ = false;  // false: the next pressure sample determines the initial altitude

  float acceleration_sum_ = 0;  // sum in g since the last pressure sample
  u32 acceleration_count_ = 0;
  u64 last_pressure_ = 0, last_motion_ = 0, last_accepted_ = 0;
  bool is_continuous_ = false;  // whether the samples of the device's motion had no gap
};
