// Estimates the gyroscope's bias in radians a second. It is the sum of a part that depends on the temperature, with
// coefficients from the host, and a dynamic part that is measured whenever the device lies still.
#pragma once
#include <array>

#include "hub/motion/maths/vector_window.h"

class QVRGyroBiasEstimator {
 public:
  // Prepares for new samples; `elapsed` is the time since the last sample in microseconds. After a long break, all
  // measurements are discarded.
  void reset(u64 elapsed);
  void biasFitReset();
  void setTemperatureBias(Vector3 bias, bool may_be_worst, float worst_uncertainty);
  void fix_measured_bias_at_zero(bool on);  // while this is on, the measured part of the bias stays 0
  void set_relaxed_mean_allowed(bool on) { relaxed_mean_ = on; }

  void onAccel(Vector3 acceleration) { accelerations_.push(acceleration); }
  // Takes a sample. Returns whether the device was still, so that the sample improved the estimate.
  bool onGyro(Vector3 rate, u64 time);

  Vector3 bias() const { return dynamic_ + temperature_bias_; }
  Vector3 subtractBias(Vector3 rate) const { return rate - bias(); }
  Vector3 temperature_bias() const { return temperature_bias_; }
  Vector3 measured_bias() const { return dynamic_; }
  Vector3 variance() const { return variance_; }
  float biasUncertainty() const;  // the largest uncertainty of an axis, in degrees a second

  bool is_ready() const { return is_ready_; }
  bool has_converged() const { return has_converged_; }
  bool has_only_worst_case_accuracy() const { return is_worst_case_; }

 private:
  struct AxisStatistics {
    float mean, variance;
    float residual;  // the mean rate without the part that depends on the temperature
    float acceleration_variance;
  };
  static constexpr u32 kWindowSampleCount = 30;
  static constexpr float kUnknownVariance = 0.004f;

  void discard_estimate();
  void add_process_noise(u64 time);
  bool update_axis(u32 axis, const AxisStatistics& statistics, bool all_still);
  void feedGyro(u64 time);

  VectorWindow<kWindowSampleCount> rates_, accelerations_;
  Vector3 dynamic_, variance_{kUnknownVariance, kUnknownVariance, kUnknownVariance};
  Vector3 temperature_bias_;
  float worst_uncertainty_ = 0;
  u64 time_ = 0;
  bool is_ready_ = false, has_converged_ = false, is_worst_case_ = false;
  bool has_fit_ = false, may_be_worst_ = false;
  bool relaxed_mean_ = false, is_fixed_ = false;
};
