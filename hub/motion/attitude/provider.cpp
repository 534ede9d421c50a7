#include "hub/motion/attitude/provider.h"

#include "hub/motion/compass/sensor_range.h"

constinit QVRHMXDMProvider device_motion_provider;
MOTION_MODULE(device_motion, device_motion_provider);

void QVRHMXDMProvider::onSystemReady(RunLoop& motion, QVRHMXService&) {
  using Self = QVRHMXDMProvider;
  run_loop_ = &motion;
  compass_measuring_range();
  field_.restart();
  acceleration_.attach<&Self::onAccel>(this, motion);
  rotation_.attach<&Self::onGyro>(this, motion);
  compass_.attach<&Self::onCompass>(this, motion);
  gyro_bias_.attach<&Self::onGyroBias>(this, motion);
  calibration_.attach<&Self::onCompassCalibration>(this, motion);
  localization_.attach<&Self::onVisualLocalization>(this, motion);
  activity_.attach<&Self::onVehicleState>(this, motion);
  course_.attach<&Self::onCourse>(this, motion);
  wrist_.attach<&Self::onDeviceOrientation>(this, motion);
  gyro_bias_.enable();
  for (QVREvent* const event :
       std::initializer_list<QVREvent*>{&calibration_, &localization_, &activity_, &course_, &wrist_})
    event->signal();
}

QVRHMXDMProvider::GyroMode QVRHMXDMProvider::required_mode() const {
  if (container.is_reporting) return GyroMode::always_on;
  if (!container.client) return GyroMode::off;
  return container.saves_gyroscope ? GyroMode::while_moving : GyroMode::always_on;
}

void QVRHMXDMProvider::updateModes() {
  const GyroMode before = gyro_mode_, mode = required_mode();
  if (before != GyroMode::off && mode == GyroMode::off) {
    acceleration_.disable();
    if (rotation_.is_active()) {
      stop_gyroscope();
      QVR_LOG("[QVRHMXDMProvider] gyroEnabled,0");
    }
  } else if (before == GyroMode::off && mode != GyroMode::off) {
    inputs_.start();
    acceleration_.skipToNewest();
    acceleration_.signal();
  }

  const bool needs_compass = container.is_reporting && container.needs_heading();
  if (needs_compass && !has_compass_client_) {
    field_.restart();
    compass_.skipToNewest();
    compass_.signal();
  } else if (!needs_compass && has_compass_client_) {
    compass_.enable();
  }
  has_compass_client_ = needs_compass;
  QVR_LOG("[QVRHMXDMProvider] gyroMode,%d->%d,hasActiveMagnetometerClient,%d", before, mode, needs_compass);
  gyro_mode_ = mode;
}

void QVRHMXDMProvider::onAccel(const AccelerometerSample& sample) {
  constexpr float kMinJerk = 0.01f;
  constexpr u32 kStaysOn = 100;
  inputs_.onAccel(sample.acceleration, sample.time);
  if (container.client) container.onAccel(sample, motion_countdown_);
  if (gyro_mode_ == GyroMode::off) return;

  if (inputs_.jerk() >= kMinJerk)
    motion_countdown_ = kStaysOn;
  else if (motion_countdown_)
    --motion_countdown_;
  update_gyroscope_mode();
  if (rotation_.is_active() && inputs_.gyroOffMode == Quiescence::in_motion) return;
  container.on_quiescence(Quiescence::controller, sample.time);
  inputs_.markQuiescent(Quiescence::controller, sample.time);
}

void QVRHMXDMProvider::update_gyroscope_mode() {
  constexpr u32 kInterval = 5000;
  const bool is_wanted = gyro_mode_ == GyroMode::always_on || motion_countdown_;
  if (is_wanted == rotation_.is_active()) return;
  if (is_wanted) {
    rotation_.skipToNewest();
    rotation_.signal();
    gyro_bias_.signal();
    inputs_.setGyroInterval(kInterval);
  } else {
    inputs_.enterGyroOff(Quiescence::controller);
    stop_gyroscope();
  }
  QVR_LOG("[QVRHMXDMProvider] gyroController,gyroEnabled,%d", is_wanted);
}

void QVRHMXDMProvider::set_max_latency(u32 latency) {
  rotation_.set_max_latency(latency);
  compass_.set_max_latency(latency);
}

void QVRHMXDMProvider::stop_gyroscope() {
  rotation_.disable();
  gyro_bias_.enable();
  inputs_.setGyroInterval(0);
}

void QVRHMXDMProvider::onGyro(const GyroscopeSample& sample) {
  const Vector3 rate = kRadiansPerDegree * sample.rate;
  if (container.client) container.onGyro(rate, sample.time);
  inputs_.onGyro(rate, sample.time);
  if (container.client) container.report(sample.time);
}

void QVRHMXDMProvider::onCompass(const CompassSample& sample) {
  const Vector3 field = field_.update(sample.field, sample.time, compass_measuring_range().limit);
  if (container.needs_heading()) container.on_magnetic_field(field, sample.time);
}

void QVRHMXDMProvider::onGyroBias(const GyroBiasRecord& record) {
  const bool is_first = inputs_.onGyroBias(record);
  if (container.client && record.is_ready) container.onGyroBias(record, is_first);
}

void QVRHMXDMProvider::onCompassCalibration(const CompassCalibration& calibration) {
  if (container.needs_heading()) container.onCompassCalibration(calibration);
  inputs_.magCalibration = calibration;
}

void QVRHMXDMProvider::onVisualLocalization(const VisualLocalization& seen) {
  if (container.uses_visual_localization) container.onVisualLocalization(seen);
}

void QVRHMXDMProvider::onVehicleState(const ActivityResult& activity) {
  inputs_.applyVehicleState(activity.state);
  container.onVehicleState(activity.state);
}
