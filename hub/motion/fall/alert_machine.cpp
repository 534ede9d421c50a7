#include "hub/motion/fall/alert_machine.h"

#include "common/durations.h"
#include "hub/motion/core/log.h"

namespace {
constexpr float kMinStrongImpactAcceleration = 24;  // in g
// Number of early evaluations, ten seconds after impacts, by both state machines (for falls on foot and when cycling).
u16 evaluations = 0;
}  // namespace

constinit const std::array<FallAlertStateMachine::StateMachine::Transition, 21>
    FallAlertStateMachine::kTransitions = {{
        {kIdle, kFallDetected, kEvaluating, nullptr, &FallAlertStateMachine::begin},

        {kEvaluating, kEarlyEvaluation, kIdle, &FallAlertStateMachine::earlyActivitySeen},
        {kEvaluating, kEarlyEvaluation, kAwaitingStillness},
        {kEvaluating, kSuperseded, kIdle, nullptr, &FallAlertStateMachine::report_superseded_alert},

        {kAwaitingStillness, kStepsAfterImpact, kIdle, &FallAlertStateMachine::cancelOnEvent<0>,
         &FallAlertStateMachine::cancelLastAlert},
        {kAwaitingStillness, kStepsAfterImpact, kRecovered, nullptr, &FallAlertStateMachine::noAction<-2>},
        {kAwaitingStillness, kGettingUp, kIdle, &FallAlertStateMachine::cancelOnEvent<1>,
         &FallAlertStateMachine::cancelLastAlert},
        {kAwaitingStillness, kGettingUp, kRecovered, nullptr, &FallAlertStateMachine::noAction<-3>},
        {kAwaitingStillness, kActivityResumed, kIdle, &FallAlertStateMachine::cancelOnEvent<2>,
         &FallAlertStateMachine::cancelLastAlert},
        {kAwaitingStillness, kActivityResumed, kRecovered, nullptr, &FallAlertStateMachine::noAction<-4>},
        {kAwaitingStillness, kStillnessUpdate, kAlertSent, &FallAlertStateMachine::shouldSendAlert,
         &FallAlertStateMachine::sendFallAlert},
        {kAwaitingStillness, kStillnessUpdate, kIdle, &FallAlertStateMachine::shouldGiveUp,
         &FallAlertStateMachine::noAction<-5>},
        {kAwaitingStillness, kSuperseded, kIdle, nullptr, &FallAlertStateMachine::report_superseded_alert},

        {kRecovered, kStillnessUpdate, kIdle, &FallAlertStateMachine::shouldSendAlert,
         &FallAlertStateMachine::report_and_cancel_alert},
        {kRecovered, kStillnessUpdate, kIdle, &FallAlertStateMachine::shouldGiveUp,
         &FallAlertStateMachine::noAction<-5>},
        {kRecovered, kSuperseded, kIdle, nullptr, &FallAlertStateMachine::report_superseded_alert},

        {kAlertSent, kStepsAfterImpact, kIdle, nullptr, &FallAlertStateMachine::cancelPreviousSOS},
        {kAlertSent, kGettingUp, kIdle, nullptr, &FallAlertStateMachine::cancelPreviousSOS},
        {kAlertSent, kActivityResumed, kIdle, nullptr, &FallAlertStateMachine::cancelPreviousSOS},
        {kAlertSent, kStillnessUpdate, kIdle, &FallAlertStateMachine::sosNotConfirmed,
         &FallAlertStateMachine::cancelPreviousSOS},
        {kAlertSent, kStillnessUpdate, kIdle, &FallAlertStateMachine::sosConfirmed,
         &FallAlertStateMachine::logSOSEvent},
    }};

FallAlertStateMachine::FallAlertStateMachine(const FallSettings& settings, FallReporter& reporter,
                                             FallArbiter& arbiter, const ImpactHistory& history,
                                             u8 operatingMode)
    : operatingMode(operatingMode),
      settings_(settings),
      reporter_(reporter),
      arbiter_(arbiter),
      detector_(settings, reporter),
      monitor_(history),
      distance_(reporter.host, impact_) {}

bool FallAlertStateMachine::processImpact(FallImpactRecord& record) {
  record.operatingMode = operatingMode;
  if (!record.simulatedEvent) detector_.detect(record);
  record.alertStatus = FallAlert::none;
  reporter_.sendImpact(record, true, settings_.impactReportMinimum);
  if (record.isFall) startAlert(record);
  return record.isFall;
}

void FallAlertStateMachine::startAlert(const FallImpactRecord& record) {
  const auto refuse = [&](u64 reason) {
    reporter_.sendStatus(record.impactTimestamp, record.operatingMode, reason);
  };
  const float peak = record.peakMagnitude();
  if (!enabled_) {
    refuse(kStateMachineOff);
    return;
  }
  if (peak < settings_.fallPeakMinimum) {
    QVR_LOG("drop isfall %f", peak);
    refuse(kImpactTooWeak);
    return;
  }
  if (!is_idle()) {
    refuse(state() == kAlertSent ? kAlreadyAlerted : kAlreadyMonitoring);
    return;
  }

  const bool is_strong = peak >= kMinStrongImpactAcceleration;
  impact_ = record;
  distance_.startDistance();
  still_high_ = is_strong ? 2 : 3;
  still_low_ = record.operatingMode != kOtherWorkout ? still_high_
               : is_strong                           ? settings_.stillWindowsStrong
                                                     : settings_.stillWindowsWeak;
  raise(kFallDetected);
}

void FallAlertStateMachine::begin(const Stillness&) {
  monitor_.start(impact_.impactTimestamp, impact_.operatingMode);
  decision_time_ = 0;
  arbiter_.on_monitoring_started(*this);
}

void FallAlertStateMachine::abort_evaluation() {
  machine_.reset(kIdle);
  distance_.abort_evaluation();
  disable_if_stop_scheduled();
}

void FallAlertStateMachine::request_stop() {
  stop_scheduled_ = enabled_;
  if (is_idle()) disable_if_stop_scheduled();
}
void FallAlertStateMachine::disable_if_stop_scheduled() {
  if (stop_scheduled_) enabled_ = stop_scheduled_ = false;
}

void FallAlertStateMachine::onAccelSample(u64 time, Vector3 acceleration) {
  if (is_idle()) {
    disable_if_stop_scheduled();
    return;
  }
  const auto window = monitor_.add(acceleration, time);
  if (!window) return;
  if (window->can_evaluate) raise(kEarlyEvaluation, window->stillness);
  if (window->gets_up) raise(kGettingUp);
  if (window->is_active) raise(kActivityResumed);
  raise(kStillnessUpdate, window->stillness);
}

void FallAlertStateMachine::onMotionSample(Vector3 acceleration, float tilt) {
  if (!is_idle()) monitor_.add_motion(acceleration, tilt);
}
void FallAlertStateMachine::onNoMotionValue(u64 time, float turning) {
  if (state() == kEvaluating) monitor_.add_rotation_variation(turning, time);
}
void FallAlertStateMachine::onStepCountUpdate(u32 count, u64 time) {
  if (!is_idle() && monitor_.add_steps(count, time)) raise(kStepsAfterImpact);
}
void FallAlertStateMachine::onEventWindow(const EventWindow& window) {
  if (!is_idle()) monitor_.add_events(window);
}

u64 FallAlertStateMachine::find_rhythmic_movement_reasons() const {
  const bool cycles = impact_.operatingMode == kCyclingMode;
  const float most[] = {25, cycles ? 50.f : 25.f, cycles ? 40.f : 25.f};
  u64 reasons = 0;
  for (u32 i = 0; i < 3; ++i)
    if (monitor_.autocorrelation_peak(i) >= most[i]) reasons |= kRhythmInSamplesAt100Hz << i;
  if (monitor_.peakCount() >= 4 && monitor_.peakIrregularity() < (cycles ? 0 : 0.7f))
    reasons |= kRegularPeaks;
  return reasons;
}

// Decides ten seconds after the impact whether it can be ignored: returns true if the wearer continues to move
// regularly, or if the watch lies on a table.
bool FallAlertStateMachine::earlyActivitySeen(const Stillness& now) const {
  const EventWindow& events = monitor_.events();
  const u64 impact = impact_.impactTimestamp;
  EarlyEvaluationReport report{
      .time = now.time,
      .impactTimestamp = impact,
      .sentAt = reporter_.host.now(),
      .number = evaluations++,
      .readings = {monitor_.autocorrelation_peak(0), monitor_.autocorrelation_peak(1),
                   monitor_.autocorrelation_peak(2)},
      .peakCount = static_cast<u32>(monitor_.peakCount()),
      .peakIrregularity = monitor_.peakIrregularity(),
      .window_flags = events.flags,
      .window_start = events.start,
      .window_end = events.end};
  reporter_.host.send(report);

  const auto is_soon = [&](u64 time) { return time <= impact + 11 * kSecond; };
  const auto is_later = [&](u64 time) { return time >= impact + kSecond; };
  const bool turns = (is_later(events.start) || is_later(events.end)) &&
                     (is_soon(events.start) || is_soon(events.end)) &&
                     (events.flags & EventWindow::kRegularRotations);
  constexpr u8 kStaysOnWrist = 7;  // simulates a fall in which the watch stays on the wrist
  const bool is_off_wrist = impact_.simulatedEvent != kStaysOnWrist && monitor_.is_off_wrist();
  const u64 reasons = find_rhythmic_movement_reasons() | (is_off_wrist ? kNoMotionAtAll : kNoReason) |
                      (turns ? kRegularArmTurns : kNoReason);
  if (reasons) reporter_.sendStatus(impact, impact_.operatingMode, reasons);
  return reasons;
}

template <u32 kind>
bool FallAlertStateMachine::cancelOnEvent(const Stillness&) const {
  return impact_.operatingMode == kOtherWorkout && settings_.cancelOnActivityFlags[kind];
}

bool FallAlertStateMachine::shouldSendAlert(const Stillness& now) const {
  const u64 since = now.time - impact_.impactTimestamp;
  const bool is_calm = !monitor_.is_restless();
  const bool is_pending = (since < 24'900'000 && monitor_.jolt_count() > 1 && is_calm) ||
                          (impact_.operatingMode == kCyclingMode && since < 25 * kSecond);
  if (now.still_run >= still_high_ && (is_pending || now.still_run < still_low_) && !decision_time_)
    decision_time_ = now.time;
  return !is_pending && !arbiter_.cyclingVeto(*this, now.time) && now.still_run >= still_low_ && is_calm;
}

bool FallAlertStateMachine::shouldGiveUp(const Stillness& now) const {
  const bool is_late = now.time >= impact_.impactTimestamp + 25 * kSecond,
             is_restless = monitor_.is_restless();
  if (is_late && now.still_run < still_low_) report(kNotStill);
  if (is_restless) report(kMovedAfterImpact);
  return is_late || is_restless;
}

bool FallAlertStateMachine::sosConfirmed(const Stillness& now) const {
  const u32 run =
      impact_.operatingMode == kOtherWorkout ? settings_.sosQuietRunWorkout : settings_.sosQuietRun;
  return now.time >= decision_time_ + 30 * kSecond && now.quiet_total >= settings_.sosQuietWindows &&
         now.quiet_run >= run;
}
bool FallAlertStateMachine::sosNotConfirmed(const Stillness& now) const {
  return now.time >= decision_time_ + 30 * kSecond && !sosConfirmed(now);
}

template <s32 code>
void FallAlertStateMachine::noAction(const Stillness&) {
  QVR_LOG("FallAlertStateMachine::noAction,%i", code);
}

void FallAlertStateMachine::cancelLastAlert(const Stillness&) {
  const u64 time = impact_.impactTimestamp;
  QVR_LOG("FallAlertStateMachine::cancelLastAlert,fFallTimestamp,%llu,fOperatingMode,%d", time,
          impact_.operatingMode);
}

void FallAlertStateMachine::sendFallAlert(const Stillness& now) {
  const u64 time = impact_.impactTimestamp;
  QVR_LOG("FallAlertStateMachine::sendFallAlert,fFallTimestamp,%llu,fOperatingMode,%d,sentFallAlert,%d", time,
          impact_.operatingMode, 1);
  if (!decision_time_) decision_time_ = now.time;
  impact_.alertStatus = FallAlert::sent;
  const bool may_alert = arbiter_.sendFallAlert(*this);
  if (may_alert)
    reporter_.sendImpact(impact_, true, settings_.impactReportMinimum);
  else
    report(kHandledByOtherStateMachine);
  impact_.alertSent = may_alert;
}

// Reports the fall, but cancels the alert immediately: the wearer lies still now, but has moved since the impact and
// therefore counts as recovered.
void FallAlertStateMachine::report_and_cancel_alert(const Stillness& now) {
  sendFallAlert(now);
  cancelPreviousSOS(now);
}

void FallAlertStateMachine::cancelPreviousSOS(const Stillness&) {
  const u64 time = impact_.impactTimestamp;
  QVR_LOG("FallAlertStateMachine::cancelPreviousSOS,fFallTimestamp,%llu,fOperatingMode,%d,didCancelSOS,%d",
          time, impact_.operatingMode, 1);
  impact_.alertStatus = FallAlert::cancelled;
  if (impact_.alertSent)
    reporter_.sendImpact(impact_, true, settings_.impactReportMinimum);
  else
    report(kCancelledUnsent);
}

void FallAlertStateMachine::logSOSEvent(const Stillness&) {
  const u64 time = impact_.impactTimestamp;
  QVR_LOG("FallAlertStateMachine::logSOSEvent,fFallTimestamp,%llu,fOperatingMode,%d,didConsiderSOS,%d", time,
          impact_.operatingMode, 1);
  if (impact_.alertSent) reporter_.sendImpact(impact_, true, settings_.impactReportMinimum);
  report(impact_.alertSent ? kEmergencyCallSent : kEmergencyCallNotSent);
}
