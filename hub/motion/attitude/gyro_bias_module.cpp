// Estimates the gyroscope's bias whenever the gyroscope runs, and publishes it to the modules that compute attitudes.
#include <limits>
#include <optional>
#include <utility>

#include "common/durations.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/attitude/gyro_bias_estimator.h"
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/attitude/gyro_disturbances.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/attitude/proactive_estimation.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/maths/low_pass.h"

namespace {
class QVREmbeddedBiasEstimation final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override;
  void onCommand(const MotionCommand& command) override;

 private:
  void configure(const Configuration& wanted);
  void set_temperature_fit(const GyroBiasFit& fit);
  void onTemperature(float temperature);

  void on_acceleration(const AccelerometerSample& sample);
  void on_rotation(const GyroscopeSample& sample);
  void on_sample_interval(const u32& microseconds);
  void check_readiness(u64 time);

  void on_activity(const ActivityResult& result);
  void update_proactive_bias_estimation();
  void update_gyroscope_demand();
  void on_consumers_changed();

  void on_charge_status(const ChargeStatus& status) {
    reset_if_disturbed(disturbances_.set_power_status(status));
  }
  void on_charge_path(const BatteryChargePath& path) {
    reset_if_disturbed(disturbances_.set_power_status(path));
  }
  void on_baseband_firmware_loading(const u32& is_loading);
  void on_speaker_use(const u32& is_in_use);
  void on_baseband_load_timeout();
  void reset_if_disturbed(bool is_disturbed);

  void post();
  GyroBiasRecord make_record();
  void report_temperature();
  void set_reporting_each_second(bool on);
  void report_estimation();

  QVRHMXService* service_ = nullptr;
  QVRGyroBiasEstimator estimator_;
  GyroDisturbances disturbances_;
  ProactiveBiasEstimation proactive_;
  GyroBiasRecord fallback_{};  // the last record before the gyroscope was disturbed
  bool is_fixed_ = false, ignores_dynamic_ = false, is_updated_ = false;
  bool reports_each_second_ = false;

  struct TemperatureFit {  // see GyroBiasFit
    Vector3 slope, intercept;
    u8 age;
  };
  std::optional<TemperatureFit> fit_;
  std::optional<float> temperature_;
  GyroTemperatureReport temperatures_;

  u64 first_time_ = 0, last_time_ = 0;
  bool has_logged_delay_ = false;
  u32 activity_ = 0;
  u32 gyro_interval_ = 0;  // in microseconds: the last interval that was not 0

  QVRLowPassFilter3 gravity_filter_;
  u32 gravity_samples_ = 0;
  Vector3 gravity_;
  QVRDecimatedLowPass3 acceleration_filter_;

  ChannelReader<GyroscopeSample> rotation_{channels::gyroscope};
  ChannelReader<AccelerometerSample> acceleration_{channels::accelerometer};
  Subscription<ActivityResult> activities_{topics::stateGroup};
  Subscription<ChargeStatus> charge_{topics::charge_status};
  Subscription<BatteryChargePath> path_{topics::charge_path};
  Subscription<u32> baseband_{topics::baseband_loads_firmware}, speaker_{topics::speaker_plays};
  Subscription<u32> interval_{topics::gyroscope_interval};
  QVREventGroupWatcher consumers_{topics::gyro_bias};
  TimerRunLoopEventSource each_second_{}, each_rest_{}, each_period_{}, load_limit_{};
};

constexpr u32 kMinGravitySamples = 100;

void QVREmbeddedBiasEstimation::onSystemReady(RunLoop& motion, QVRHMXService& service) {
  using Self = QVREmbeddedBiasEstimation;
  service_ = &service;
  gravity_filter_.configure(1, 0.01f);
  acceleration_filter_.configure(0.016f, 0.01f);
  acceleration_filter_.factor = acceleration_filter_.countdown = 2;

  rotation_.attach<&Self::on_rotation>(this, motion);
  acceleration_.attach<&Self::on_acceleration>(this, motion);
  activities_.attach<&Self::on_activity>(this, motion);
  activities_.enable();
  charge_.attach<&Self::on_charge_status>(this, motion);
  charge_.signal();
  path_.attach<&Self::on_charge_path>(this, motion);
  path_.signal();
  baseband_.attach<&Self::on_baseband_firmware_loading>(this, motion);
  speaker_.attach<&Self::on_speaker_use>(this, motion);
  interval_.attach<&Self::on_sample_interval>(this, motion);
  interval_.signal();
  consumers_.attachWatcher<&Self::on_consumers_changed>(this, motion);
  update_gyroscope_demand();

  each_second_.init<&Self::report_estimation>(this);
  each_rest_.init<&Self::update_proactive_bias_estimation>(this);
  each_period_.init<&Self::report_temperature>(this);
  load_limit_.init<&Self::on_baseband_load_timeout>(this);
  for (auto* const timer : {&each_second_, &each_rest_, &each_period_, &load_limit_})
    motion.addEventSource(*timer);
  each_period_.signal_every(600 * kSecond);
}

void QVREmbeddedBiasEstimation::onCommand(const MotionCommand& command) {
  if (const auto* fit = command.as<GyroBiasFit>())
    set_temperature_fit(*fit);
  else if (const auto* wanted = command.as<Configuration>())
    configure(*wanted);
  else if (const auto* battery = command.as<BatteryStatus>())
    reset_if_disturbed(disturbances_.set_power_status(*battery));
  else if (const auto* wanted = command.as<HoldGyroBias>())
    reset_if_disturbed(disturbances_.set_disturbance_reported_by_host(wanted->is_on));
}

void QVREmbeddedBiasEstimation::configure(const Configuration& wanted) {
  if (wanted.gyro_bias_is_fixed) QVR_LOG("disabling dynamic bias estimation!");
  is_fixed_ = wanted.gyro_bias_is_fixed;
  estimator_.fix_measured_bias_at_zero(is_fixed_);
  ignores_dynamic_ = wanted.ignores_dynamic_bias;
  proactive_.set_pause_duration(wanted.proactive_estimation_pause);
  if (const bool is_checked = wanted.gyroscope_checks_baseband_loading; is_checked != baseband_.is_active()) {
    baseband_.setEnabled(is_checked);
    // The baseband may already be loading its firmware.
    const bool is_loading = is_checked && baseband_.latest();
    if (is_loading != disturbances_.is_baseband_firmware_loading()) on_baseband_firmware_loading(is_loading);
  }
  speaker_.setEnabled(wanted.gyroscope_checks_speaker);
  reset_if_disturbed(disturbances_.enable_charger_check(wanted.gyroscope_checks_charger));
  // The service may have refused the new configuration. So its current log setting is used, not that of `wanted`.
  set_reporting_each_second(service_->is_log_enabled());
}

// Sets the coefficients for the part of the bias that depends on the temperature.
void QVREmbeddedBiasEstimation::set_temperature_fit(const GyroBiasFit& fit) {
  const auto [sx, sy, sz] = fit.slope;
  const auto [ix, iy, iz] = fit.intercept;
  QVR_LOG("GyroBiasFit [%f %f %f] + [%f %f %f]", sx, sy, sz, ix, iy, iz);
  QVR_LOG("SENSOR,GyroBiasEstimator,slope.x,%f,.y,%f,.z,%f,intercept.x,%f,.y,%f,.z,%f,hours,%u", sx, sy, sz,
          ix, iy, iz, fit.age);
  fit_ = TemperatureFit{{sx, sy, sz}, {ix, iy, iz}, fit.age};
  if (temperature_) onTemperature(*temperature_);
}

void QVREmbeddedBiasEstimation::onTemperature(float temperature) {
  constexpr float kCold = 20, kWorst = 1 * kRadiansPerDegree;
  constexpr u8 kOld = 96;
  temperature_ = temperature;
  if (!fit_) return;
  const Vector3 bias = kRadiansPerDegree * (temperature * fit_->slope + fit_->intercept);
  QVR_LOG_DETAIL("SENSOR,GyroBiasEstimator,temperature,%f,bias.x,%f,.y,%f,.z,%f", temperature, bias.x, bias.y,
                 bias.z);
  estimator_.setTemperatureBias(bias, fit_->age > kOld || temperature < kCold, kWorst);
}

// The following functions process the samples of sensors.

void QVREmbeddedBiasEstimation::on_acceleration(const AccelerometerSample& sample) {
  gravity_filter_.update(sample.acceleration);
  if (gravity_samples_ < kMinGravitySamples) ++gravity_samples_;
  if (gravity_samples_ == kMinGravitySamples) {
    const Vector3 measured = gravity_filter_.state();
    const bool is_valid = vec3Norm(measured) >= 1e-6f;
    gravity_ = is_valid ? vec3Normalize(measured) : Vector3{};
    if (is_valid && consumers_.pendingCount()) post();
  }
  if (acceleration_filter_.updateAndTick(sample.acceleration))
    estimator_.onAccel(acceleration_filter_.state());
}

void QVREmbeddedBiasEstimation::on_rotation(const GyroscopeSample& sample) {
  if (last_time_ && sample.time - last_time_ > kSecond) {
    first_time_ = 0;
    has_logged_delay_ = false;
    estimator_.reset(sample.time - last_time_);
  }
  last_time_ = sample.time;
  temperatures_.lowest = std::min(float{temperatures_.lowest}, sample.temperature);
  temperatures_.highest = std::max(float{temperatures_.highest}, sample.temperature);
  onTemperature(sample.temperature);
  if (estimator_.onGyro(kRadiansPerDegree * sample.rate, sample.time)) {
    is_updated_ = true;
    proactive_.on_bias_measured_at_rest();
    post();
  }
  check_readiness(sample.time);
}

void QVREmbeddedBiasEstimation::on_sample_interval(const u32& microseconds) {
  if (microseconds) gyro_interval_ = microseconds;
}

void QVREmbeddedBiasEstimation::check_readiness(u64 time) {
  constexpr u64 kLate = 3 * kSecond;
  if (estimator_.is_ready() || has_logged_delay_) return;
  if (!first_time_) first_time_ = time;
  if (time - first_time_ <= kLate) return;
  has_logged_delay_ = true;
  QVR_LOG("QVREmbeddedBiasEstimation failed to be ready in %llu (us)", kLate);
}

// Decides, depending on the wearer's activity, whether the gyroscope is switched on just to estimate its bias.

void QVREmbeddedBiasEstimation::on_activity(const ActivityResult& result) {
  constexpr u64 kLook = 10 * kSecond;
  const bool rested = std::exchange(activity_, result.state.activityCode) == kResting;
  if (activity_ != kResting)
    each_rest_.stop();
  else if (!rested)
    each_rest_.signal_every(kLook);
  update_proactive_bias_estimation();
}

void QVREmbeddedBiasEstimation::update_proactive_bias_estimation() {
  proactive_.update(activity_, consumers_.pendingCount(), HMX_get_time());
  estimator_.set_relaxed_mean_allowed(proactive_.has_rested_long());
  update_gyroscope_demand();
}

void QVREmbeddedBiasEstimation::update_gyroscope_demand() {
  const bool is_wanted = proactive_.is_on() || consumers_.pendingCount();
  rotation_.set_producer_requested(is_wanted);
  acceleration_.set_producer_requested(is_wanted);
}

// Publishes the last undisturbed bias again if the gyroscope is disturbed. Otherwise, a new consumer would get no bias
// before the end of the disturbance.
void QVREmbeddedBiasEstimation::on_consumers_changed() {
  update_gyroscope_demand();
  if (!disturbances_.prevents_estimation() || !fallback_.is_ready || !consumers_.pendingCount()) return;
  GyroBiasRecord record = fallback_;
  record.coexistence = disturbances_.word();
  topics::gyro_bias.post(record);
}

// The following functions handle hardware that disturbs the gyroscope.

void QVREmbeddedBiasEstimation::on_baseband_firmware_loading(const u32& is_loading) {
  QVR_LOG("[GBE] onBasebandFirmwareLoadStatus(), isLoading (%u)", is_loading);
  constexpr u64 kMaxLoadTime = 15 * kSecond;
  if (is_loading)
    load_limit_.signal_after(kMaxLoadTime);
  else
    load_limit_.stop();
  reset_if_disturbed(disturbances_.set_baseband_firmware_loading(is_loading));
}

void QVREmbeddedBiasEstimation::on_speaker_use(const u32& is_in_use) {
  QVR_LOG("[GBE] onTopSpeakerStatus(), isInUse (%u)", is_in_use);
}

// Assumes after a time limit that the baseband has loaded its firmware, which disturbs the gyroscope: the message about
// the end of the load may be missing.
void QVREmbeddedBiasEstimation::on_baseband_load_timeout() {
  QVR_LOG("[GBE] onBasebandFirmwareLoadTimeout()");
  reset_if_disturbed(disturbances_.set_baseband_firmware_loading(false));
}

void QVREmbeddedBiasEstimation::reset_if_disturbed(bool is_disturbed) {
  constexpr u64 kLongAgo = 1800 * kSecond;
  if (!is_disturbed) return;
  topics::gyro_bias.post(fallback_);
  is_updated_ = false;
  estimator_.reset(kLongAgo);
  update_proactive_bias_estimation();
}

// The following functions publish the results.

void QVREmbeddedBiasEstimation::post() {
  if (disturbances_.prevents_estimation() || !estimator_.is_ready() || gravity_samples_ < kMinGravitySamples)
    return;
  const GyroBiasRecord record = make_record();
  if (!(record.coexistence & GyroDisturbances::kCharging)) fallback_ = record;
  is_updated_ = false;
  topics::gyro_bias.post(record);
}

GyroBiasRecord QVREmbeddedBiasEstimation::make_record() {
  constexpr float kSpeakerUncertainty = 0.3f;
  const bool speaker_disturbs = speaker_.is_active() && speaker_.latest();
  const float uncertainty = estimator_.biasUncertainty() + (speaker_disturbs ? kSpeakerUncertainty : 0);
  return {.bias = ignores_dynamic_ ? estimator_.temperature_bias() : estimator_.bias(),
          .dynamic = estimator_.measured_bias(),
          .variance = estimator_.variance(),
          .uncertainty = {uncertainty, uncertainty, uncertainty},
          .gravity = gravity_,
          .temperature = temperature_.value_or(0),
          .coexistence = disturbances_.word(),
          .is_ready = estimator_.is_ready(),
          .has_converged = estimator_.has_converged(),
          .is_fixed = is_fixed_,
          .has_only_worst_case_accuracy = estimator_.has_only_worst_case_accuracy(),
          .ignores_dynamic = ignores_dynamic_,
          .is_updated = is_updated_};
}

void QVREmbeddedBiasEstimation::report_temperature() {
  service_->publish(temperatures_);
  temperatures_ = {};
}

// Starts or stops the report that is sent each second. A report contains only the event of its own second, so events
// from before the start are dropped.
void QVREmbeddedBiasEstimation::set_reporting_each_second(bool on) {
  if (std::exchange(reports_each_second_, on) == on) return;
  proactive_.pop_event();
  if (on)
    each_second_.signal_every(kSecond);
  else
    each_second_.stop();
}

void QVREmbeddedBiasEstimation::report_estimation() {
  const auto event = proactive_.pop_event();
  service_->publish(GyroEstimationReport{.has_stopped = event != ProactiveBiasEstimation::kNone,
                                         .event = event != ProactiveBiasEstimation::kNone ? event
                                                  : estimator_.has_converged()
                                                      ? ProactiveBiasEstimation::kConverged
                                                      : ProactiveBiasEstimation::kStarted,
                                         .interval = static_cast<u16>(gyro_interval_),
                                         .dynamic = to_packed_vector(estimator_.measured_bias()),
                                         .variance = to_packed_vector(estimator_.variance()),
                                         .temperature = temperature_.value_or(0)});
}

constinit QVREmbeddedBiasEstimation gyro_bias_estimation;
}  // namespace

MOTION_MODULE(gyro_bias_estimation, gyro_bias_estimation);
