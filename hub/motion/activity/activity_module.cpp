// Runs the activity algorithms as a motion module, as long as any other module or the host uses their results about
// activities or steps.
#include <optional>

#include "hub/motion/activity/aggregate.h"
#include "hub/motion/activity/commands.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/gesture/protocol.h"

namespace {
// The algorithms are not a member of the module: their large state starts as zeros and therefore needs no space in the
// image file.
constinit std::optional<QVRActivityAggregate> algorithms;

class ActivityModule final : public QVRMotionModule, public ActivityListener {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override;
  void onCommand(const MotionCommand& command) override;

 private:
  // These functions publish the algorithms' results.
  void on_epoch(const ActivityResult& result) override;
  void on_acceleration_variances(Vector3 variances) override { topics::varianceGroup.post(variances); }
  void on_activity_changed(const ActivityResult& result) override;
  void on_workout_detected() override { service_->wake(WakeReason::session); }
  void on_result(const ActivityResult& result) override {
    topics::recordGroup.post({result.time, result.state});
  }
  void on_steps(const StepRecord& steps) override { topics::stepGroup.post(steps); }
  void on_workout_break_state(u8 state) override { topics::tickGroup.post(state); }

  // These functions pass sensor samples to the algorithms.
  void on_acceleration(const AccelerometerSample& entry) { activity_->add(entry.acceleration, entry.time); }
  void on_magnetic_field(const CompassSample& entry) { activity_->add_magnetometer(entry.field); }
  void on_rotation(const GyroscopeSample& entry);
  void on_attitude(const LowRateDeviceMotionSample& entry);
  void on_orientation(const WristOrientation& orientation);
  void on_demand_changed();
  void send_diagnostics();

  void handle_speed(const GpsSpeed& speed);
  void handle_user_profile(const UserProfile& user);

  QVRHMXService* service_ = nullptr;
  QVRActivityAggregate* activity_ = nullptr;
  bool is_youth_ = false, sends_diagnostics_ = false;

  ChannelReader<AccelerometerSample> accelerometer_{channels::accelerometer};
  ChannelReader<LowRateDeviceMotionSample> attitude_{channels::low_rate_device_motion};
  ChannelReader<LightSample> light_{channels::light};
  ChannelReader<GyroscopeSample> gyroscope_{channels::gyroscope};
  Subscription<GyroBiasRecord> gyro_bias_{topics::gyro_bias};
  Subscription<WristOrientation> wrist_{topics::wrist};
  ChannelReader<CompassSample> compass_{channels::compass};
  QVREventGroupWatcher state_watcher_{topics::stateGroup}, step_watcher_{topics::stepGroup};
};
constinit ActivityModule activity;

void ActivityModule::onSystemReady(RunLoop& motion, QVRHMXService& service) {
  service_ = &service;
  QVRActivityAggregate::running = activity_ = &algorithms.emplace(*this, motion_spectra);

  accelerometer_.attach<&ActivityModule::on_acceleration>(this, motion);
  attitude_.attach<&ActivityModule::on_attitude>(this, motion);
  light_.attach();
  light_.enable();
  gyroscope_.attach<&ActivityModule::on_rotation>(this, motion);
  gyroscope_.enable();
  gyro_bias_.attach();
  gyro_bias_.enable();
  wrist_.attach<&ActivityModule::on_orientation>(this, motion);
  wrist_.signal();
  state_watcher_.attachWatcher<&ActivityModule::on_demand_changed>(this, motion);
  step_watcher_.attachWatcher<&ActivityModule::on_demand_changed>(this, motion);
  compass_.attach<&ActivityModule::on_magnetic_field>(this, motion);
  compass_.enable();
  on_demand_changed();  // clients may have subscribed before the system was ready
}

void ActivityModule::on_demand_changed() {
  const bool is_wanted = state_watcher_.pendingCount() || step_watcher_.pendingCount();
  accelerometer_.setEnabled(is_wanted);
  attitude_.setEnabled(is_wanted && is_youth_);
}

// Handles the end of an epoch. The light that was measured since the last epoch belongs to the epoch that is classified
// now.
void ActivityModule::on_epoch(const ActivityResult& result) {
  for (LightSample entry; light_.read(entry);) activity_->add_light(entry.lux);
  topics::epochGroup.post({result.time, result.state});
}

void ActivityModule::on_activity_changed(const ActivityResult& result) {
  if (sends_diagnostics_) send_diagnostics();
  topics::stateGroup.post(result);
}

void ActivityModule::send_diagnostics() {
  const auto& band = activity_->classifier.features().band;
  const auto& cycling = activity_->classifier.cycling_result();
  using Features = ActivityFeatures;
  service_->publish(ActivityDiagnostics{.could_cycle = cycling.is_possible,
                                        .forearm = band[Features::kForearmEnergy],
                                        .vertical90 = band[Features::kVerticalPercentile90],
                                        .cycles_now = cycling.epoch_probability,
                                        .high_energy = band[Features::kHighBandEnergy],
                                        .cycles = cycling.probability_from_history,
                                        .vertical = band[Features::kVerticalMovement]});
}

void ActivityModule::on_rotation(const GyroscopeSample& entry) {
  const GyroBiasRecord bias = gyro_bias_.latest();
  if (bias.is_ready)
    activity_->step_detector.false_step_filter().add_rotation_rate(
        entry.rate.x - kDegreesPerRadian * bias.bias.x, entry.time);
}

void ActivityModule::on_attitude(const LowRateDeviceMotionSample& entry) {
  activity_->classifier.turning.add(entry.attitude, entry.rotation_rate,
                                    activity_->front_end().orientation());
}

void ActivityModule::on_orientation(const WristOrientation& orientation) {
  activity_->set_orientation({orientation.wrist == 1, orientation.crown != 0});
}

void ActivityModule::handle_speed(const GpsSpeed& command) {
  constexpr float kUnit = 1.f / (1 << 24);
  constexpr u64 kAhead = 1'500'000;
  const float speed = static_cast<float>(command.speed) * kUnit;
  const float uncertainty = static_cast<float>(command.uncertainty) * kUnit;
  QVR_LOG("GpsSpeed speed_mps=%f uncertainty=%f", speed, uncertainty);
  const u64 now = HMX_get_time();
  if (command.is_valid == 1 && activity_->front_end().time() < now + kAhead && speed >= 0 && uncertainty < 4)
    activity_->classifier.add_speed(speed - uncertainty, now);
}

void ActivityModule::handle_user_profile(const UserProfile& user) {
  activity_->set_alternate_profile(user.in_wheelchair);
  activity_->step_detector.set_user_height(std::floor(100 * user.height + 0.5f));
  activity_->accounting.stride_model = {user.stride_base, user.cadence_centre, user.height};
}

void ActivityModule::onCommand(const MotionCommand& command) {
  if (const auto* battery = command.as<BatteryStatus>()) {
    QVR_LOG("BatteryStatus connected=%d", battery->is_connected);
  } else if (const auto* speed = command.as<GpsSpeed>()) {
    handle_speed(*speed);
  } else if (const auto* configuration = command.as<Configuration>()) {
    activity_->step_detector.set_continuous_steps_assumed(configuration->force_step_change);
    sends_diagnostics_ = configuration->log_level >= 2;
  } else if (const auto* bluetooth = command.as<BluetoothConnections>()) {
    QVR_LOG("Bluetooth connected=%d disconnected=%d", bluetooth->connected, bluetooth->disconnected);
  } else if (const auto* session = command.as<ActivitySession>()) {
    QVR_LOG("ActivitySessionOverride,%d", session->activity);
    activity_->override_workout(session->activity);
  } else if (const auto* user = command.as<UserProfile>()) {
    handle_user_profile(*user);
  } else if (const auto* state = command.as<SimulateMotionState>()) {
    QVR_LOG("SimulateMotionState simEnabled=%d simValue=%02x", state->is_on, state->activity);
    activity_->simulate_activity(state->is_on, state->activity);
  } else if (const auto* doubt = command.as<FalseStepWarning>()) {
    activity_->step_detector.false_step_filter().set_false_step_warning(doubt->level);
  } else if (command.as<ClearPaceHistory>()) {
    activity_->clear_pace_history();
  } else if (const auto* kind = command.as<SimulateMotionStateYouth>()) {
    QVR_LOG("SimulateMotionStateYouth simEnabled=%d simValue=%02x", kind->is_on, kind->kind);
    activity_->simulate_motion_sub_state(kind->is_on, kind->kind);
  } else if (const auto* youth = command.as<EnableYouthFitnessMode>()) {
    QVR_LOG("EnableYouthFitnessMode fEnableYouthFitnessMode=%d ", youth->is_on);
    is_youth_ = youth->is_on;
    attitude_.setEnabled(is_youth_);
  } else if (const auto* pace = command.as<SetWorkoutWalkRule>()) {
    activity_->classifier.sessions.configure({pace->window, pace->active, pace->speed});
  } else if (const auto* light = command.as<KeepLightSensorOn>()) {
    light_.setEnabled(light->is_on);
  }
}
}  // namespace

MOTION_MODULE(activity, activity);
