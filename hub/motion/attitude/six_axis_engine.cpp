// Computes device motion from the accelerometer and the gyroscope without the compass, for the readers of its channels.
// If only the slow channel has readers, the gyroscope runs only while the device moves.
#include "hub/motion/attitude/attitude_filter.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/modules.h"

namespace {
constinit GyroscopeSample gyroscope_ring[32]{};

class QVRHMXDeviceMotion6 final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService&) override {
    using Self = QVRHMXDeviceMotion6;
    if (gyroscope_.registerDataCallback(on_sample, this, kSensorUsagePage, kGyroscopeUsage) != IoStatus::ok)
      return;
    acceleration_.attach<&Self::on_acceleration>(this, motion);
    rotation_.attach<&Self::on_rotation>(this, motion);
    rotation_.signal();
    bias_.attach<&Self::on_gyro_bias>(this, motion);
    bias_.enable();
    activity_.attach<&Self::on_activity>(this, motion);
    activity_.enable();
    full_watcher_.attachWatcher<&Self::updateMode>(this, motion);
    low_rate_watcher_.attachWatcher<&Self::updateMode>(this, motion);
  }

 private:
  enum class Mode : u8 { off, while_moving, full_rate };
  static constexpr u32 kGyroIntervals[] = {0, 10'000, 5000}, kSampleCountUntilStill = 100;

  // Stores a sample of the gyroscope. Called on the gyroscope's run loop.
  static void on_sample(void* engine, const HMX_report& report) {
    if (const auto sample = sample_in_report<HMX_motion_sample>(report, kGyroscopeSample))
      static_cast<QVRHMXDeviceMotion6*>(engine)->samples_.push(
          {to_vector3(*sample), from_q16(sample->temperature), report.header.time});
  }

  void updateMode();
  void updateGyroInterval(u32 interval);
  void request_samples(u32 interval);
  void restore_accelerations();
  void on_rotation(const GyroscopeSample& sample);
  void on_acceleration(const AccelerometerSample& sample);
  bool detect_motion();
  void pause_gyroscope_unless_moving(bool is_moving, u64 time);
  void on_gyro_bias(const GyroBiasRecord& record);
  void on_activity(const ActivityResult& activity) { inputs_.applyVehicleState(activity.state); }

  void set_event_flag(u16 flag, bool has_happened) { flags_ |= has_happened ? flag : 0; }

  Mode mode_ = Mode::off;
  u32 interval_ = 0, max_latency_ = 0, motion_countdown_ = kSampleCountUntilStill;
  u16 flags_ = 0;
  QVRHMXDMInputs inputs_;
  QVRAttitudeFilter filter_{inputs_};

  QVRHMXServiceInterface gyroscope_;
  QVREventChannel<GyroscopeSample> samples_{gyroscope_ring};
  ChannelReader<GyroscopeSample> rotation_{samples_};
  ChannelReader<AccelerometerSample> acceleration_{channels::accelerometer};
  Subscription<GyroBiasRecord> bias_{topics::gyro_bias};
  Subscription<ActivityResult> activity_{topics::stateGroup};
  QVREventGroupWatcher full_watcher_{channels::device_motion},
      low_rate_watcher_{channels::low_rate_device_motion};
};

void QVRHMXDeviceMotion6::updateMode() {
  const Mode before = mode_;
  mode_ = full_watcher_.pendingCount()       ? Mode::full_rate
          : low_rate_watcher_.pendingCount() ? Mode::while_moving
                                             : Mode::off;
  if (mode_ == before) {
    request_samples(interval_);
    return;
  }
  if (before == Mode::off) {
    QVR_LOG("fusion6 enabled");
    filter_.reset();
    restore_accelerations();
    acceleration_.signal();
  } else if (mode_ == Mode::off) {
    QVR_LOG("fusion6 disabled");
    acceleration_.disable();
  }
  updateGyroInterval(kGyroIntervals[static_cast<u8>(mode_)]);
  QVR_LOG("QVRHMXDeviceMotion6 mode changed,from,%u,mode,%u", before, mode_);
}

void QVRHMXDeviceMotion6::updateGyroInterval(u32 interval) {
  if (interval == interval_) return;
  QVR_LOG("QVRHMXDeviceMotion6::updateGyroInterval,prev,%u,current,%u", interval_, interval);
  bias_.set_producer_requested(interval);
  interval_ = interval;
  inputs_.setGyroInterval(interval);
  max_latency_ = ~0u;
  request_samples(interval);
}

void QVRHMXDeviceMotion6::request_samples(u32 interval) {
  const u32 max_latency = (mode_ == Mode::full_rate ? full_watcher_ : low_rate_watcher_).max_latency();
  if (std::exchange(max_latency_, max_latency) == max_latency) return;
  // The request is sent from the main run loop, because the motion run loop must not wait for the sensor.
  HMX_main_runloop.run([=, this] { ignore(gyroscope_.request_samples(interval, max_latency)); });
}

void QVRHMXDeviceMotion6::on_gyro_bias(const GyroBiasRecord& record) {
  if (inputs_.onGyroBias(record)) filter_.reset();
  set_event_flag(kHasGyroBias, record.is_ready);
  set_event_flag(kBiasWasUpdated, record.is_ready && record.is_updated);
}

void QVRHMXDeviceMotion6::on_rotation(const GyroscopeSample& sample) {
  if (mode_ == Mode::off) return;
  const Vector3 rate = kRadiansPerDegree * sample.rate;
  set_event_flag(kFastRotation, maxAbsComponent(rate) > kMaxRotationRate);
  filter_.predict(rate, sample.time);
  inputs_.onGyro(rate, sample.time);
  if (mode_ != Mode::full_rate) return;
  const u16 ready = filter_.isReady() ? kAttitudeReady : 0;
  channels::device_motion.push({filter_.attitude(), inputs_.rotationRate, filter_.userAcceleration(),
                                static_cast<u16>(flags_ | ready), sample.time});
  flags_ &= kStateFlagMask;
}

// Reads the accelerometer's latest samples, which other modules have requested while the engine was off. So the attitude
// is right from the engine's start.
void QVRHMXDeviceMotion6::restore_accelerations() {
  constexpr u32 kCount = 16;
  inputs_.start();
  acceleration_.skipToNewest(kCount);
  for (AccelerometerSample sample; acceleration_.read(sample);)
    inputs_.onAccel(sample.acceleration, sample.time);
}

// Processes a sample of the accelerometer. First processes the gyroscope's samples up to the same time, because the
// chip delivers several samples of both sensors together.
void QVRHMXDeviceMotion6::on_acceleration(const AccelerometerSample& sample) {
  for (GyroscopeSample rotation; rotation_.read_until(sample.time, rotation);) on_rotation(rotation);
  if (mode_ == Mode::off) return;
  inputs_.onAccel(sample.acceleration, sample.time);
  const bool is_moving = detect_motion();
  if (mode_ == Mode::while_moving) pause_gyroscope_unless_moving(is_moving, sample.time);
  set_event_flag(kStrongAcceleration, maxAbsComponent(sample.acceleration) > kMaxAcceleration);
  set_event_flag(kCorrectedByGravity, filter_.updateGravity());
  channels::low_rate_device_motion.push({filter_.attitude(), inputs_.rotationRate, filter_.userAcceleration(),
                                         sample.time, inputs_.gyroOffMode != Quiescence::in_motion,
                                         is_moving});
}

bool QVRHMXDeviceMotion6::detect_motion() {
  constexpr float kMinJerk = 0.02f;
  if (inputs_.jerk() >= kMinJerk) {
    motion_countdown_ = kSampleCountUntilStill;
    return true;
  }
  return motion_countdown_ && motion_countdown_--;
}

void QVRHMXDeviceMotion6::pause_gyroscope_unless_moving(bool is_moving, u64 time) {
  const bool was_off = inputs_.gyroOffMode != Quiescence::in_motion;
  if (!is_moving && !was_off) inputs_.enterGyroOff(Quiescence::engine);
  updateGyroInterval(is_moving ? kGyroIntervals[static_cast<u8>(Mode::while_moving)] : 0);
  if (is_moving && !was_off) return;
  filter_.predictQuiescent(Quiescence::engine, time);
  inputs_.markQuiescent(Quiescence::engine, time);
}

constinit QVRHMXDeviceMotion6 six_axis_engine;
}  // namespace

MOTION_MODULE(six_axis_engine, six_axis_engine);
