// Runs the elevation algorithms as a motion module. They pause while there are no subscribers and while the wearer
// rests.
#include "hub/motion/activity/aggregate.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/elevation/estimator.h"
#include "hub/motion/elevation/pressure_low_pass.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class ElevationModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    using Self = ElevationModule;
    service_ = &service;
    pressure_.attach<&Self::on_pressure>(this, motion);
    steps_.attach<&Self::on_steps>(this, motion);
    vertical_.attach<&Self::on_vertical_motion>(this, motion);
    vertical_.enable();
    activity_.attach<&Self::on_activity>(this, motion);
    activity_.enable();
    listeners_.attachWatcher<&Self::on_listeners_changed>(this, motion);
  }
  void onCommand(const MotionCommand& command) override;

 private:
  void configure(const Configuration& wanted);
  void arm(const SetAlarm& wanted);

  void on_pressure(const PressureSample& sample);
  void on_vertical_motion(const VerticalMotionSample& entry) { vertical_motion_ = entry; }
  void report_height();
  void on_steps(const StepRecord& steps);
  void report_alarms();
  void report_climbs();

  void on_activity(const TimedMotionState& record);
  void on_listeners_changed() { setOn(listeners_.pendingCount()); }
  void setOn(bool on);

  static constexpr u64 kNever = ~u64{0};
  static constexpr VerticalMotionSample kNoVerticalMotion{.altitude = 3.4028235e38f};

  QVRHMXService* service_ = nullptr;
  QVRElevationEstimator estimator_;
  PressureLowPassFilter low_pass_;
  PressureCorrectionMonitor correction_;
  VerticalMotionSample vertical_motion_ = kNoVerticalMotion;
  bool is_on_ = false, is_always_on_ = false;
  u64 still_since_ = kNever;

  bool reports_climb_starts_ = false, reports_climb_ends_ = false;
  bool reports_climbs_ = false, wants_wake_ = false;
  u32 reported_climb_ = 0;
  u64 last_wake_ = 0;

  ChannelReader<PressureSample> pressure_{channels::barometer};
  Subscription<StepRecord> steps_{topics::stepGroup};
  ChannelReader<VerticalMotionSample> vertical_{channels::vertical_motion};
  Subscription<TimedMotionState> activity_{topics::recordGroup};
  QVREventGroupWatcher listeners_{topics::elevation};
};

void ElevationModule::onCommand(const MotionCommand& command) {
  if (const auto* wanted = command.as<Configuration>()) {
    configure(*wanted);
  } else if (const auto* session = command.as<ActivitySession>()) {
    const u8 kind = static_cast<u8>(session->activity);
    estimator_.floors.set_workout(kind, session->kind);
    estimator_.checks_noise = kind;
  } else if (const auto* doubt = command.as<FalseStepWarning>()) {
    estimator_.floors.set_steps_unreliable(doubt->level);
  } else if (const auto* alarm = command.as<SetAlarm>()) {
    arm(*alarm);
  } else if (const auto* filter = command.as<RequestFilteredAltitude>()) {
    vertical_.set_producer_requested(!filter->only_if_others_do);
  } else if (correction_.is_changed_by(command)) {
    pressure_.skipToNewest();
    estimator_.recalibrate();
  }
}

void ElevationModule::configure(const Configuration& wanted) {
  reports_climbs_ = wanted.reports_climbs;
  is_always_on_ = wanted.pressure_always_on;
  estimator_.is_forced_wet = wanted.is_wet;
}

void ElevationModule::arm(const SetAlarm& wanted) {
  if (wanted.trigger == SetAlarm::kClimbStarted) reports_climb_starts_ = !wanted.clears;
  if (wanted.trigger == SetAlarm::kClimbEnded) reports_climb_ends_ = !wanted.clears;
}

void ElevationModule::on_pressure(const PressureSample& sample) {
  const bool is_new = estimator_.add(sample);
  if (const auto filtered = low_pass_.add(sample.pressure, sample.time))
    channels::filteredPressureChannel.push(*filtered);
  if (!is_new) return;
  const SmoothedPressure& smoothed = estimator_.smoothed_pressure();
  channels::smoothedPressureChannel.push({smoothed.time, smoothed.pressure});
  if (service_->is_host_awake()) report_height();
}

void ElevationModule::report_height() {
  const SmoothedPressure& smoothed = estimator_.smoothed_pressure();
  const u64 now = HMX_get_time();
  service_->publish(HeightReport{.pressure = smoothed.pressure,
                                 .time = smoothed.time,
                                 .temperature = estimator_.temperature(),
                                 .filtered_pressure = vertical_motion_.pressure,
                                 .altitude = vertical_motion_.altitude,
                                 .filter_time = vertical_motion_.time,
                                 .now = now});
  vertical_motion_ = kNoVerticalMotion;
}

void ElevationModule::on_steps(const StepRecord& steps) {
  ElevationRecord record;
  if (const QVRActivityAggregate* const activity = QVRActivityAggregate::running) {
    const QVRMotionFrontEnd& front_end = activity->front_end();
    const QVRBarometerWetDetector::Movement movement{front_end.axes50(), 2 * activity->meanInterval(),
                                                     front_end.time(),
                                                     front_end.orientation().y_sign_away_from_thumb()};
    record = estimator_.update(steps, &movement);
  } else {
    record = estimator_.update(steps, nullptr);
  }
  report_alarms();
  if (reports_climbs_) report_climbs();
  topics::elevation.post(record);
}

void ElevationModule::report_alarms() {
  const QVRFloorCounter::ClimbEvents events = estimator_.floors.consume_climb_events();
  for (u32 i = 0; i < events.count(); ++i) {
    const bool begins = events.at(i) == QVRFloorCounter::kClimbBegun;
    if (begins ? reports_climb_starts_ : reports_climb_ends_)
      service_->publish(
          MotionAlarmReport{.is_host_awake = service_->is_host_awake(),
                            .trigger = begins ? SetAlarm::kClimbStarted : SetAlarm::kClimbEnded});
  }
}

void ElevationModule::report_climbs() {
  constexpr u64 kBetweenWakes = 180'000'000;
  const u64 now = HMX_get_time();
  const u32 climbed = estimator_.climbs.climbedTotal();
  if (std::exchange(reported_climb_, climbed) != climbed) {
    service_->publish(ClimbReport{.now = now, .climbed = climbed});
    wants_wake_ = true;
  }
  wants_wake_ &= !service_->is_host_awake();  // a host that is awake has already received the report
  if (!wants_wake_ || now - last_wake_ < kBetweenWakes) return;
  service_->wake(WakeReason::climb);
  last_wake_ = now;
  wants_wake_ = false;
}

void ElevationModule::on_activity(const TimedMotionState& record) {
  constexpr u64 kLongRest = 60'000'000;
  // While the host requests the filtered altitude, the barometer runs anyway, and the host expects its reports.
  const bool has_to_run = estimator_.floors.has_unreliable_steps() || is_always_on_ || vertical_.is_active();
  const bool rests = record.state.activityCode & kResting && !has_to_run;
  still_since_ = rests ? std::min(still_since_, record.state.classifyTime) : kNever;
  if (rests && record.state.classifyTime - still_since_ >= kLongRest) {
    if (is_on_) QVR_LOG("detected 60 seconds of inactivity");
    estimator_.clear_temperature();
    setOn(false);
  } else {
    setOn(true);
  }
  if (!service_->is_host_awake()) vertical_.set_producer_requested(false);
}

void ElevationModule::setOn(bool on) {
  const bool has_listeners = listeners_.pendingCount();
  if (on == is_on_ || (on && !has_listeners)) return;
  is_on_ = on;
  estimator_.restart(has_listeners ? kEstimatorRestartedWhileInUse : kEstimatorRestartedWhileUnused);
  pressure_.setEnabled(on);
  steps_.setEnabled(on);
}

constinit ElevationModule elevation;
}  // namespace

MOTION_MODULE(elevation, elevation);
