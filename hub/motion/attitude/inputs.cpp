#include "hub/motion/attitude/inputs.h"

#include <utility>

#include "hub/motion/core/log.h"

namespace {
constexpr u32 kDefaultSampleInterval = 5000;

float seconds_between(u64 start, u64 end) {
  return static_cast<float>(static_cast<s64>(end - start)) * 1e-6f;
}
}  // namespace

void QVRHMXDMInputs::start() {
  accelRing.clear();
  gravityLowPass.configure(1.5915494f, 0.01f);
  previous_acceleration_ = alignedAccel = {};
  previous_acceleration_time_ = 0;
  alignedAccelValid = false;
  reset();
}

void QVRHMXDMInputs::reset() {
  lastGyroTime = 0;
  biasValid = false;
  bias = previousGyro = {};
  biasVariance = kUnknownBias;
  rotations_.clear();
  gyroOffMode = Quiescence::in_motion;
}

bool QVRHMXDMInputs::onGyroBias(const GyroBiasRecord& record) {
  if (!record.is_ready) return false;
  bias = record.bias;
  biasVariance = record.variance;
  return !std::exchange(biasValid, true);
}

void QVRHMXDMInputs::setGyroInterval(u32 microseconds) {
  if (!microseconds) return;
  const bool is_fast = microseconds <= kDefaultSampleInterval;
  rotation_decimation_ = rotations_until_window_ = is_fast ? kDefaultSampleInterval / microseconds : 1;
  numSamplesForPartialGyroStats = is_fast ? 32 : 32 * kDefaultSampleInterval / microseconds;
  QVR_LOG("GyroInterval, GyroFreq, %.1f, rotationDecimation, %u, numSamplesForPartialGyroStats, %u",
          1e6f / static_cast<float>(microseconds), rotation_decimation_, numSamplesForPartialGyroStats);
}

void QVRHMXDMInputs::onAccel(Vector3 acceleration, u64 time) {
  if (time > previous_acceleration_time_ + kMaxInertialSampleGap) accelRing.clear();
  // After a shorter gap, the average still shows gravity better than the first new samples.
  if (time > previous_acceleration_time_ + kMaxSampleGapTime) gravityLowPass.restart();
  accelRing.push(acceleration);
  gravityLowPass.update(acceleration);
  align_samples();
  previous_acceleration_ = acceleration;
  previous_acceleration_time_ = time;
}

void QVRHMXDMInputs::align_samples() {
  constexpr u64 kLatest = 10'000;
  alignedAccel = previous_acceleration_;
  u64 time = previous_acceleration_time_;
  alignedAccelValid =
      rotations_.is_full() && rotations_.at(0).time <= time && rotations_.newest().time + kLatest >= time;
  if (!alignedAccelValid) return;
  const auto turn_to = [&](const Rotation& rotation) {
    alignedAccel =
        rotationMatrixFromVector(-(seconds_between(time, rotation.time) * rotation.rate)) * alignedAccel;
    time = rotation.time;
  };
  if (rotations_.newest().time < time) return turn_to(rotations_.newest());
  for (u32 i = 0; i < rotations_.count(); ++i)
    if (rotations_.at(i).time > time) turn_to(rotations_.at(i));
}

void QVRHMXDMInputs::onGyro(Vector3 rate, u64 time) {
  if (!biasValid) return;
  if (gyroOffMode != Quiescence::in_motion) {
    rateWindow.clear();
    previousGyro = rate;
    gyroOffMode = Quiescence::in_motion;
  }
  rotations_.push({time, 0.5f * (previousGyro + rate) - bias});
  rotationRate = rate - bias;
  previousGyro = rate;
  if (--rotations_until_window_ == 0) {
    rotations_until_window_ = rotation_decimation_;
    rateWindow.push(vec3Norm(rotationRate));
  }
  lastGyroTime = time;
}

void QVRHMXDMInputs::enterGyroOff(Quiescence state) {
  previousGyro = {};
  rotations_.clear();
  gyroOffMode = state;
}

void QVRHMXDMInputs::markQuiescent(Quiescence state, u64 time) {
  gyroOffMode = state;
  lastGyroTime = time;
  rotations_.push({time, {}});
}

bool QVRHMXDMInputs::isStaticByAccel() const {
  return accelRing.count() && std::fabs(vec3Norm(accelRing.mean()) - 1) < 0.05f &&
         vec3Norm(accelRing.variance()) < 0.01f;
}

float QVRHMXDMInputs::jerk() const {
  const u32 n = accelRing.count();
  if (n < 4) return 0;
  return 0.5f * maxAbsComponent(accelRing.at(n - 1) + accelRing.at(n - 2) - accelRing.at(n - 3) -
                                accelRing.at(n - 4));
}
