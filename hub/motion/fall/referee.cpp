#include "hub/motion/fall/referee.h"

#include "common/durations.h"
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/core/log.h"
#include "hub/motion/core/samples.h"

namespace {
FallDetectionMode detection_mode_of_workout(u8 workout) {
  if (workout == kNoWorkout) return kOnFoot;
  if (workout == kCyclingWorkout) return kCyclingMode;
  return is_walking_workout(workout) ? kWalkingWorkout : kOtherWorkout;
}
}  // namespace

QVRHMXFallAlertStateMachineReferee::QVRHMXFallAlertStateMachineReferee(const FallSettings& settings,
                                                                       FallReporter& reporter,
                                                                       const ImpactHistory& history)
    : general(settings, reporter, *this, history, kOnFoot),
      cycling(settings, reporter, *this, history, kCyclingMode),
      settings_(settings),
      reporter_(reporter) {
  cycling.request_stop();
}

void QVRHMXFallAlertStateMachineReferee::set_workout(u8 type) {
  QVR_LOG("QVRHMXFallAlertStateMachineReferee workoutType=%i", type);
  if (type == kCyclingWorkout) {
    if (!cycling.is_enabled()) QVR_LOG("QVRHMXFallAlertStateMachineReferee starting cycling SM");
    // Also cancels a stop that waits until an impact of the previous ride has been evaluated.
    cycling.start();
  } else {
    scheduleCyclingStop();
  }
  general.operatingMode = operatingMode = detection_mode_of_workout(type);
  applyOverrides();
}

void QVRHMXFallAlertStateMachineReferee::scheduleCyclingStop() {
  if (!cycling.is_enabled() || cycling.is_stopping()) return;
  QVR_LOG("QVRHMXFallAlertStateMachineReferee scheduling stop of cycling SM");
  cycling.request_stop();
}

void QVRHMXFallAlertStateMachineReferee::applyOverrides() {
  if (settings_.cyclingMachineControl == FallSettings::kStart) cycling.start();
  if (settings_.cyclingMachineControl == FallSettings::kStop) scheduleCyclingStop();
  if (settings_.generalMachineControl == FallSettings::kStart) general.start();
  if (settings_.generalMachineControl == FallSettings::kStop) general.request_stop();
  if (const u8 mode = settings_.generalMachineModeOverride) general.operatingMode = mode;
  if (const u8 mode = settings_.refereeModeOverride) operatingMode = mode;
}

void QVRHMXFallAlertStateMachineReferee::recordTransition(u64 time, u8 transition) {
  transitions_.push({time, transition});
  QVR_LOG("QVRHMXFallAlertStateMachineReferee timestamp=%llu, transition=%i, size=%i", time, transition,
          transitions_.count());
}

void QVRHMXFallAlertStateMachineReferee::add_ride(u32 activity, float distance) {
  ridden_.push(activity);
  distance_ = distance;
}

// Called when a state machine begins to evaluate an impact. Discards the host's reports about the ride after the
// previous impact, which only the state machine for cycling uses.
void QVRHMXFallAlertStateMachineReferee::on_monitoring_started(const FallAlertStateMachine& machine) {
  if (&machine != &cycling) return;
  ridden_.clear();
  distance_ = 0;
}

// Returns whether the wearer was cycling at the time of the impact, shortly before it, or shortly after it.
QVRHMXFallAlertStateMachineReferee::RidingState QVRHMXFallAlertStateMachineReferee::riding_state_at(
    u64 impact) const {
  constexpr u64 kNear = 3 * kSecond, kSoon = 10 * kSecond;
  const u32 n = transitions_.count();
  if (!n) return kOff;
  if (transitions_.newest().time + kNear < impact) return transitions_.newest().is_start() ? kRiding : kOff;

  u32 after = n;  // index of the first transition after the impact
  while (after && transitions_.at(after - 1).time > impact) --after;
  if (after) {
    const CyclingStateChange& before = transitions_.at(after - 1);
    if (before.is_start()) return kRiding;
    if (before.time + kNear >= impact) return kRecentlyStopped;
  }
  if (after == n) return kOff;
  const CyclingStateChange& next = transitions_.at(after);
  return next.is_start() && next.time < impact + kSoon ? kAboutToRide : kOff;
}

bool QVRHMXFallAlertStateMachineReferee::sendFallAlert(const FallAlertStateMachine& machine) {
  constexpr u64 kNear = 5 * kSecond;
  const u8 mode = machine.operatingMode;
  const bool is_cycling = &machine == &cycling;
  FallAlertStateMachine& other = is_cycling ? general : cycling;
  const u64 impact = machine.impact().impactTimestamp, others = other.impact().impactTimestamp;
  const bool is_same = time_difference(impact, others) < kNear;
  RidingState decision = kOff;
  bool may_send = true;
  if (operatingMode == kCyclingMode) {
    decision = riding_state_at(impact);
    if (decision == kOff || decision == kRiding) may_send = is_cycling == (decision == kRiding);
  } else if (operatingMode < kCyclingMode || operatingMode == kOtherWorkout) {
    may_send = mode == operatingMode;
  }
  if (is_same && (decision == kRecentlyStopped || decision == kAboutToRide) && !other.is_idle())
    other.leave_impact_to_other_machine();
  QVR_LOG(
      "QVRHMXFallAlertStateMachineReferee::sendFallAlert fOperatingMode=%i,fallImpact.fOperatingMode=%i,"
      "isOtherStateMachineProcessingNearbyImpact=%i,shouldSendAlert=%i,refereeCyclingStateDecision=%i",
      operatingMode, mode, is_same, may_send, decision);
  return may_send;
}

bool QVRHMXFallAlertStateMachineReferee::cyclingVeto(const FallAlertStateMachine& machine, u64) {
  if (&machine != &cycling) return false;
  const auto refuse = [&](FallDecisionReason reason) {
    reporter_.sendStatus(machine.impact().impactTimestamp, machine.impact().operatingMode, reason);
    return true;
  };
  if (distance_ >= settings_.cyclingDistanceLimit) {
    QVR_LOG("Cycling fall alert gated due to distance travelled post-impact");
    return refuse(kContinuedRiding);
  }
  u32 rides = 0;
  for (u32 i = 0; i < ridden_.count(); ++i) rides += ridden_.at(i) == kCycling;
  if (rides < settings_.cyclingCodeCount) return false;
  QVR_LOG("Cycling fall alert gated due to cycling detected post-impact");
  return refuse(kKeptCycling);
}
