#include "hub/motion/elevation/vertical_filter.h"

#include <algorithm>
#include <utility>

#include "common/durations.h"
#include "hub/motion/core/log.h"
#include "hub/motion/maths/altitude.h"

// Smoothing needs six seconds of samples. Without a recent smoothed pressure, which is missing after the start of the
// image and after a rest, the filter starts at the altitude of the next sample. A wrong initial altitude would look
// like a fast climb.
void VerticalMotionFilter::restart(u64 time) {
  constexpr u64 kOutdated = 10 * kSecond;
  QVR_LOG("PKF, reset");
  has_altitude_ = smoothed_pressure_.time && time <= smoothed_pressure_.time + kOutdated;
  if (has_altitude_) state_[kAltitudeIndex] = altitude_from_pressure(smoothed_pressure_.pressure);
  state_[kSpeedIndex] = state_[kBiasIndex] = 0;
  last_accepted_ = 0;
}

void VerticalMotionFilter::add_motion(const LowRateDeviceMotionSample& motion) {
  constexpr u64 kMaxGapTime = 25'000;
  is_continuous_ = motion.time - last_motion_ < kMaxGapTime;
  last_motion_ = motion.time;
  if (motion.time <= last_pressure_ || motion.time <= last_accepted_) return;
  if (!is_continuous_) restart(motion.time);
  ++acceleration_count_;
  last_accepted_ = motion.time;
  acceleration_sum_ += quatRotate(motion.attitude, motion.user_acceleration).z;
}

std::optional<VerticalMotionSample> VerticalMotionFilter::add_pressure(const PressureSample& sample) {
  // `kMaxStep` is in seconds. `kGravity` is negative, because the samples are negative while the device accelerates
  // upwards.
  constexpr float kMaxStep = 1.2f, kGravity = -9.80665f;
  constexpr u64 kFresh = 100'000;
  const float dt = static_cast<float>(sample.time - last_pressure_) * 1e-6f;
  // While the barometer was off, the altitude may have changed, even if the motion was measured all the time.
  if (dt > kMaxStep) restart(sample.time);
  if (!std::exchange(has_altitude_, true)) state_[kAltitudeIndex] = altitude_from_pressure(sample.pressure);
  if (dt <= kMaxStep) {
    if (!acceleration_count_) return {};
    predict(dt);
    correct_state(altitude_from_pressure(sample.pressure),
                  acceleration_sum_ / static_cast<float>(acceleration_count_) * kGravity);
  }
  last_pressure_ = sample.time;
  acceleration_count_ = 0;
  acceleration_sum_ = 0;
  if (!is_continuous_ || time_difference(last_motion_, sample.time) >= kFresh) return {};
  return estimate(sample.time);
}

void VerticalMotionFilter::predict(float dt) {
  state_[kAltitudeIndex] += (state_[kSpeedIndex] + state_[kAccelerationIndex] * dt / 2) * dt;
  state_[kSpeedIndex] += state_[kAccelerationIndex] * dt;
  const float transition[kStateCount * kStateCount] = {1,           0,  0, 0, dt, 1, 0, 0,
                                                       dt * dt / 2, dt, 1, 0, 0,  0, 0, 1};
  udTimeUpdate<kStateCount>(covariance_, transition, {0, 0, 0.1f, 1e-7f});
}

void VerticalMotionFilter::correct_state(float altitude, float acceleration) {
  const UDMeasurement<kStateCount> measurements[] = {
      {{1, 0, 0, 0}, 0.01f, altitude - state_[kAltitudeIndex]},
      {{0, 0, 1, 1}, 0.005f, acceleration - (state_[kAccelerationIndex] + state_[kBiasIndex])},
  };
  const auto correction = ud_update(covariance_, measurements, std::size(measurements));
  for (u32 i = 0; i < kStateCount; ++i) state_[i] += correction[i];
}

VerticalMotionSample VerticalMotionFilter::estimate(u64 time) const {
  VerticalMotionSample entry{.altitude = state_[kAltitudeIndex],
                             .speed = state_[kSpeedIndex],
                             .acceleration = state_[kAccelerationIndex],
                             .bias = state_[kBiasIndex],
                             .pressure = pressure_at_altitude(state_[kAltitudeIndex]),
                             .time = time};
  const auto u = [this](u32 row, u32 column) { return row == column ? 1 : covariance_.u(row, column); };
  for (u32 row = 0; row < kStateCount; ++row)
    for (u32 column = 0; column < kStateCount; ++column)
      for (u32 k = std::max(row, column); k < kStateCount; ++k)
        entry.covariance[row + kStateCount * column] += u(row, k) * covariance_.diagonal[k] * u(column, k);
  return entry;
}
