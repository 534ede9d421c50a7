#include "hub/motion/attitude/gyro_bias_estimator.h"

#include "hub/motion/core/log.h"

void QVRGyroBiasEstimator::reset(u64 elapsed) {
  constexpr u64 kMaxWarmStart = 1'800'000'000;
  is_ready_ = has_converged_ = is_worst_case_ = false;
  rates_.clear();
  accelerations_.clear();
  if (elapsed < kMaxWarmStart) {
    QVR_LOG("QVRGyroBiasEstimator::reset: warm start [%f < %f]", static_cast<float>(elapsed) * 1e-6f,
            1800.0f);
  } else {
    QVR_LOG("QVRGyroBiasEstimator::reset: cold start");
    discard_estimate();
    has_fit_ = false;
  }
  QVR_LOG("QVRGyroBiasEstimator::reset: dbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e", dynamic_.x,
          dynamic_.y, dynamic_.z, variance_.x, variance_.y, variance_.z);
}

void QVRGyroBiasEstimator::discard_estimate() {
  dynamic_ = {};
  variance_ = {kUnknownVariance, kUnknownVariance, kUnknownVariance};
}

void QVRGyroBiasEstimator::biasFitReset() {
  QVR_LOG("QVRGyroBiasEstimator: biasFitReset");
  discard_estimate();
  has_converged_ = false;
}

void QVRGyroBiasEstimator::fix_measured_bias_at_zero(bool on) {
  is_fixed_ = on;
  if (on) discard_estimate();
}

void QVRGyroBiasEstimator::setTemperatureBias(Vector3 bias, bool may_be_worst, float worst_uncertainty) {
  has_fit_ = true;
  temperature_bias_ = bias;
  may_be_worst_ = may_be_worst;
  worst_uncertainty_ = worst_uncertainty;
  feedGyro(time_);
}

float QVRGyroBiasEstimator::biasUncertainty() const {
  constexpr float kMin = 0.00174f, kRange = 0.01566f;
  const float excess = std::fmin((std::sqrt(maxAbsComponent(variance_)) - kMin) / kRange, 1);
  return excess < 0 ? kMin * kDegreesPerRadian
                    : (kMin + excess * (worst_uncertainty_ - kMin)) * kDegreesPerRadian;
}

void QVRGyroBiasEstimator::add_process_noise(u64 time) {
  constexpr float kNoise = 5e-9f;
  constexpr double kStep = 0.02;  // in seconds
  double steps = 1;
  if (time_ && time > time_) steps = std::floor(static_cast<double>(time - time_) * 1e-6 / kStep + 0.5);
  time_ = time;
  const float noise = kNoise * static_cast<float>(steps);
  variance_ += {noise, noise, noise};
}

bool QVRGyroBiasEstimator::onGyro(Vector3 rate, u64 time) {
  constexpr float kStillVariance = 2.5e-6f, kStillMean = 0.03f;
  rates_.push(rate);
  add_process_noise(time);
  if (!has_fit_) return false;
  is_ready_ = true;
  if (is_fixed_ || !rates_.is_full()) return false;

  const Vector3 mean = rates_.mean(), variance = rates_.variance(), off = mean - temperature_bias_;
  const bool all_still = maxAbsComponent(variance) < kStillVariance && maxAbsComponent(off) < kStillMean;
  const Vector3 shaking = accelerations_.count() ? accelerations_.variance() : Vector3{};
  bool is_updated = false;
  for (u32 axis = 0; axis < 3; ++axis)
    is_updated |= update_axis(axis, {mean[axis], variance[axis], off[axis], shaking[axis]}, all_still);
  if (is_updated) feedGyro(time);
  return is_updated;
}

bool QVRGyroBiasEstimator::update_axis(u32 axis, const AxisStatistics& statistics, bool all_still) {
  constexpr float kStill = 2.5e-6f, kQuiteStill = 1.25e-6f;
  const float largest = relaxed_mean_ ? 0.49f : 0.06f;
  const bool is_far = std::fabs(statistics.residual) >= largest;
  QVR_LOG_DETAIL(
      "SENSOR,GyroBiasEstimator,zupt,axis,%d,mean,%.10f,variance,%.10f,tbias,%.10f,dbias,%.10f,meancheck,%d,"
      "varcheck,%d,allowRelaxedMean,%d,allStill,%d,accelVariance,%.10f",
      axis, statistics.mean, statistics.variance, temperature_bias_[axis], dynamic_[axis], is_far,
      statistics.variance >= kStill, relaxed_mean_, all_still, statistics.acceleration_variance);
  if (!all_still && (is_far || statistics.variance >= kQuiteStill)) return false;

  float& p = variance_[axis];
  const float residual = statistics.residual - dynamic_[axis];
  const float gain = p / (p + (all_still ? 3.3333334e-5f : 0.0001f));
  p *= (1 - gain) * (1 - gain);
  dynamic_[axis] += gain * residual;
  QVR_LOG_DETAIL("SENSOR,GyroBiasEstimator,axis,%d,variance,%.10f,gain,%.10f,residual,%.10f", axis, p, gain,
                 residual);
  return true;
}

void QVRGyroBiasEstimator::feedGyro(u64 time) {
  constexpr float kConverged = 7e-6f;
  if (!has_converged_ && maxAbsComponent(variance_) < kConverged) {
    has_converged_ = true;
    QVR_LOG("QVRGyroBiasEstimator::feedGyro: converged!");
  }
  is_worst_case_ = may_be_worst_ && !has_converged_;
  QVR_LOG_DETAIL(
      "SENSOR,GyroBiasEstimator,dbias.x,%.2e,.y,%.2e,.z,%.2e,tbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,."
      "z,"
      "%.2e,converged,%u,ready,%u,worstcase,%u,timestamp,%lld",
      dynamic_.x, dynamic_.y, dynamic_.z, temperature_bias_.x, temperature_bias_.y, temperature_bias_.z,
      variance_.x, variance_.y, variance_.z, has_converged_, is_ready_, is_worst_case_, time);
}
