// Runs the fall detection as a motion module, while the host requests the detection or statistics of impacts.
#include <optional>

#include "hub/motion/activity/records.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/fall/commands.h"
#include "hub/motion/fall/fall.h"
#include "hub/motion/gesture/protocol.h"

namespace {
// The algorithms are not a member of the module. Some of the module's initial values are not zero, so the image file
// contains the whole module, and would also have to contain the large state of the algorithms.
constinit std::optional<QVRHMXFall> algorithms;

class FallModule final : public QVRMotionModule, public FallReportReceiver {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override;
  void onCommand(const MotionCommand& command) override;

  void publish(std::span<const std::byte> report) override {
    HMX_service_publish_data(service_->record, kKeepForHost, HMX_get_time(), report);
  }
  void wake_host_for_fall() override { wake(WakeReason::fall); }
  void wake_host_for_recording() override { wake(WakeReason::recording); }
  bool is_awake() const override { return service_->is_host_awake(); }
  u64 now() const override { return HMX_get_time(); }

 private:
  void wake(WakeReason reason) {
    if (!is_awake()) service_->wake(reason);
  }
  void configure(const Configuration& wanted);
  void update_gyroscope_request();

  void on_high_rate_acceleration(const AccelerometerSample& entry) { fall_->onFastAccel(entry); }
  void on_acceleration(const AccelerometerSample& entry) { fall_->onAccel(entry); }
  void on_motion(const LowRateDeviceMotionSample& entry);
  void on_rotation(const GyroscopeSample& entry);
  void on_pressure(const PressureSample& entry) { fall_->add_pressure(entry); }
  void on_filtered_pressure(const FilteredPressureSample& entry) {
    fall_->onPressureSample({entry.time, entry.pressure});
  }
  void onWristConfiguration(const WristOrientation& worn) {
    fall_->set_wrist_turned(worn.wrist != worn.crown);
  }
  void on_steps(const StepRecord& steps) { fall_->onStepCount(steps.new_steps, steps.time); }

  QVRHMXService* service_ = nullptr;
  QVRHMXFall* fall_ = nullptr;
  ChannelReader<AccelerometerSample> high_rate_accelerometer_{channels::high_rate_accelerometer};
  ChannelReader<AccelerometerSample> accelerometer_{channels::accelerometer};
  ChannelReader<LowRateDeviceMotionSample> motion_{channels::low_rate_device_motion};
  ChannelReader<GyroscopeSample> gyroscope_{channels::raw_gyroscope};
  Subscription<GyroBiasRecord> gyro_bias_{topics::gyro_bias};
  ChannelReader<PressureSample> pressure_{channels::pressure};
  ChannelReader<FilteredPressureSample> filtered_pressure_{channels::filteredPressureChannel};
  Subscription<WristOrientation> wrist_{topics::wrist};
  Subscription<StepRecord> steps_{topics::stepGroup};
};
constinit FallModule fall;

void FallModule::onSystemReady(RunLoop& motion, QVRHMXService& service) {
  using Self = FallModule;
  service_ = &service;
  fall_ = &algorithms.emplace(*this);
  motion_spectra.attach(fall_->history.rhythm);

  high_rate_accelerometer_.attach<&Self::on_high_rate_acceleration>(this, motion);
  accelerometer_.attach<&Self::on_acceleration>(this, motion);
  motion_.attach<&Self::on_motion>(this, motion);
  gyroscope_.attach<&Self::on_rotation>(this, motion);
  gyro_bias_.attach();
  gyro_bias_.enable();
  pressure_.attach<&Self::on_pressure>(this, motion);
  filtered_pressure_.attach<&Self::on_filtered_pressure>(this, motion);
  wrist_.attach<&Self::onWristConfiguration>(this, motion);
  wrist_.signal();
  steps_.attach<&Self::on_steps>(this, motion);
  steps_.signal();
}

void FallModule::onCommand(const MotionCommand& command) {
  if (const auto* wanted = command.as<Configuration>()) {
    configure(*wanted);
  } else if (const auto* user = command.as<UserProfile>()) {
    fall_->set_user_record_value(user->for_falls);
  } else if (const auto* settings = command.as<FallSettings>()) {
    fall_->set_thresholds(*settings);
  } else if (const auto* ride = command.as<ActivityAfterImpact>()) {
    fall_->add_ride(ride->activity, ride->distance);
  } else if (const auto* session = command.as<ActivitySession>()) {
    // The session is passed directly instead of through the topic `activity_session`, whose subscribers are called
    // later. Otherwise, a pause command that follows immediately would be handled before the session.
    fall_->onActivitySessionOverride(*session);
  } else if (const auto* pause = command.as<WorkoutTransition>()) {
    fall_->visitWorkoutPauseResumeTransition(pause->transition);
  }
}

void FallModule::configure(const Configuration& wanted) {
  fall_->visitConfigure(wanted);
  if (!wanted.fall_statistics) return;
  high_rate_accelerometer_.setEnabled(fall_->is_on());
  filtered_pressure_.setEnabled(fall_->is_on());
  motion_.setEnabled(fall_->is_on());
  accelerometer_.setEnabled(wanted.records_falls || fall_->detects_falls());
  pressure_.setEnabled(wanted.records_falls || wanted.studies_pressure);
  update_gyroscope_request();
}

void FallModule::on_motion(const LowRateDeviceMotionSample& entry) {
  fall_->onDeviceMotion(entry);
  update_gyroscope_request();
}

// Runs the gyroscope only while the device moves and after impacts, because it needs a lot of power.
void FallModule::update_gyroscope_request() {
  const bool is_wanted = fall_->needs_gyroscope();
  if (is_wanted == gyroscope_.is_active()) return;
  if (is_wanted) {
    gyroscope_.skipToNewest();
    fall_->discard_rotation_rates();
  }
  gyroscope_.setEnabled(is_wanted);
  gyro_bias_.set_producer_requested(is_wanted);
}

void FallModule::on_rotation(const GyroscopeSample& entry) {
  const Vector3 rate = entry.rate - kDegreesPerRadian * gyro_bias_.latest().bias;
  fall_->add_rotation({rate, entry.temperature, entry.time});
}
}  // namespace

MOTION_MODULE(fall, fall);
