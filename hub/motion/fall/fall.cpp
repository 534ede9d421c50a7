/*
 * Distributes sensor samples and the host's settings among the parts of the fall detection. Fast
 * acceleration yields impacts, which wait in a queue while onDeviceMotion() and onAccel() fill in
 * their features. Once an impact is complete, onAccel() hands copies of it to the state machines
 * and marks it as finished. The state machines also receive the motion, pressure and step samples
 * directly, and the recorder keeps samples for recordings.
 */
#include "hub/motion/fall/fall.h"

#include "hub/motion/core/log.h"

QVRHMXFall::QVRHMXFall(FallReportReceiver& host)
    : reporter_(host), recorder_(host), statistics_(host), referee_(settings_, reporter_, history) {}

void QVRHMXFall::visitConfigure(const Configuration& wanted) {
  enum StatisticsSetting : u8 { kUnchanged = 0, kNone = 3 };
  // This value discards the whole configuration, so a host that wants to change another field must
  // send a statistics setting too.
  if (wanted.fall_statistics == kUnchanged) {
    QVR_LOG("QVRHMXFall ignoring config");
    return;
  }
  counts_ = wanted.fall_statistics != kNone;
  detects_ = wanted.detects_falls;
  simulated_ = wanted.simulates_fall;
  reporter_.keepLastFall = detects_;
  reporter_.alwaysWake = wanted.records_falls;
  QVR_LOG("QVRHMXFall::visitConfigure,enableStats,%d,enableDetector,%d", counts_, detects_);

  // A reference, so that the assignment below clears the reporter's own copy. A timestamp of 0
  // means that no fall is stored.
  FallImpactRecord& last = reporter_.last_fall;
  if (!detects_) {
    last = {};
    reset_user_state();
  } else if (!wanted.last_fall_answer && last.impactTimestamp) {
    QVR_LOG("QVRHMXFall resending impact");
    reporter_.sendImpact(last, false, settings_.impactReportMinimum);
  }
}

// Discards all unfinished impacts. Called when the detection is switched off or its samples have a gap. Otherwise, an
// alarm could be sent long after the fall.
void QVRHMXFall::reset_user_state() {
  impacts_.clear();
  for (FallAlertStateMachine* const machine : alert_state_machines()) machine->abort_evaluation();
  // After a mere gap in the samples, a recording may go on.
  if (!is_on()) recorder_.stop();
}

void QVRHMXFall::set_thresholds(const FallSettings& wanted) {
  settings_ = wanted;
  const FallSettings& s = settings_;
  QVR_LOG("Notify Fall Thresholds Detail %f,%f,%f,%f-%f,%f,%f,%d,%d,%f", s.fallPeakMinimum,
          s.impactReportMinimum, s.reserved1, s.nearFallPeakMinimum, s.class_thresholds[0],
          s.class_thresholds[1], s.class_thresholds[2], s.sosQuietWindows, s.sosQuietRun,
          s.motionJerkThreshold);
  const auto& cancels = s.cancelOnActivityFlags;
  QVR_LOG("Notify Fall Thresholds Detail Ext %f,%f,%f,%f,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d",
          s.cycling_down_spread, s.cycling_arm_spread, s.cyclingYPeak, s.cyclingDistanceLimit,
          s.cyclingCodeCount, s.stillWindowsStrong, s.stillWindowsWeak, s.sosQuietRunWorkout, cancels[0],
          cancels[1], cancels[2], s.refereeModeOverride, s.generalMachineModeOverride,
          s.cyclingMachineControl, s.generalMachineControl);
  referee_.applyOverrides();
}

void QVRHMXFall::onActivitySessionOverride(const ActivitySession& session) {
  using enum QVRHMXFallAlertStateMachineReferee::Transition;
  // Activity 0 stands for the end of a session, any other value for its start.
  const u8 transition = session.activity ? kStarted : kEnded;
  referee_.set_workout(static_cast<u8>(session.activity));
  QVR_LOG(
      "QVRHMXFall::onActivitySessionOverride activity=%i, zwActivityType=%i, timestamp=%llu, transition=%i",
      session.activity, session.kind, latest_, transition);
  // Transitions get the time of the newest sample from onAccel(), which puts them on the same
  // clock as the samples.
  referee_.recordTransition(latest_, transition);
}

void QVRHMXFall::visitWorkoutPauseResumeTransition(u8 transition) {
  QVR_LOG("QVRHMXFall::visitWorkoutPauseResumeTransition timestamp=%llu, transition=%i", latest_, transition);
  referee_.recordTransition(latest_, transition);
}

void QVRHMXFall::onFastAccel(const AccelerometerSample& sample) {
  if (!fast_.add(sample)) return;
  // Must run before the finder takes the new batch, so that the recorder gets the samples that the
  // finder has held until now.
  recorder_.add_fast_samples(finder_.samples(), finder_.batch_times());
  if (const auto impact = finder_.add(fast_.samples)) handle_impact(*impact);
  // The exchange clears the request, so that it is simulated once and not with every batch.
  if (simulated_) simulate_event(std::exchange(simulated_, u8{0}), sample.time);
}

void QVRHMXFall::handle_impact(FallImpactRecord impact) {
  impact.wristSign = wrist_sign_;
  impact.userRecordByte = user_record_byte_;
  // Weak impacts are queued and evaluated too. The limits below only decide whether and how to
  // record.
  if (detects_) impacts_.push(impact);
  const float peak = impact.peakMagnitude();
  if (peak < settings_.impactReportMinimum) return;
  startRecording(peak >= settings_.nearFallPeakMinimum);
}

void QVRHMXFall::startRecording(bool strong) {
  if (strong)
    recorder_.start_full_recording(jolts_.history().count(), arm_.attitudes().count(), detects_);
  else
    recorder_.start();
}

// Simulates an event that the host has requested.
void QVRHMXFall::simulate_event(u8 event, u64 time) {
  enum Event : u8 { kFall = 1, kImpact, kCancelled, kAnswered, kNearFall, kLongFall, kFallWhileWorn };
  FallImpactRecord impact;
  impact.impactTimestamp = time;
  impact.simulatedEvent = event;
  impact.operatingMode = kStudyMode;
  // The first fall is sent at once as if its alert had already gone out. The last two falls pass
  // through the state machines instead, and two events repeat the stored fall with another alert
  // status.
  switch (event) {
    case kFall:
      impact.isFall = 1;
      impact.alertStatus = FallAlert::sent;
      impact.operatingMode = 0;
      send(impact);
      return;
    case kImpact: break;
    case kCancelled: resend_last_fall_report(event, FallAlert::cancelled); return;
    case kAnswered: resend_last_fall_report(event, FallAlert::simulated); return;
    case kNearFall: impact.isNearFall = 1; break;
    case kLongFall:
    case kFallWhileWorn: impact.isFall = 1; break;
    default: return;
  }
  // Of the events that get here, only the near fall does without a full recording.
  startRecording(event != kNearFall);
  if (!impact.isFall) {
    send(impact);
    return;
  }

  // A simulated fall has no samples to measure, so the fields that normally come from them are
  // filled in here.
  for (AxisRange& range : impact.fast) range = {-1024, 1024};
  impact.peakJerk = kNotComputedValue;
  impact.peakTimestamp = impact.impactTimestamp;
  impact.stages = FallImpactRecord::kGeneralStateMachine | FallImpactRecord::kCyclingStateMachine;
  // Each machine gets its own copy, so that changes made by one do not reach the other.
  for (FallAlertStateMachine* const machine : alert_state_machines()) {
    FallImpactRecord copy = impact;
    machine->processImpact(copy);
  }
}

void QVRHMXFall::resend_last_fall_report(u8 event, FallAlert alert) {
  FallImpactRecord impact = reporter_.last_fall;
  if (!impact.impactTimestamp) return;
  impact.simulatedEvent = event;
  // A stored impact that is not a fall never had an alert, so it keeps the status `none` and
  // starts a recording instead.
  impact.alertStatus = impact.isFall ? alert : FallAlert::none;
  if (!impact.isFall) startRecording(false);
  send(impact);
}

void QVRHMXFall::onAccel(const AccelerometerSample& sample) {
  // A longer gap in the samples means that the accelerometer was suspended.
  constexpr u64 kLongRest = 30'000'000;
  // Adding to `latest_` instead of subtracting from the new time avoids wrapping if a sample is
  // not newer than the last one.
  if (sample.time > latest_ + kLongRest) reset_user_state();
  latest_ = sample.time;
  if (!slow_.add(sample)) return;
  // Hands over the oldest batch just before the next one displaces it. Recordings thus lag behind
  // by the length of the history and include the time before an impact.
  if (jolts_.history().is_full())
    for (u32 i = 0; i < JoltFinder::kBatchSize; ++i) recorder_.add(jolts_.history().at(i));
  // Runs even if the detection is off, since recordings draw on this history.
  jolts_.add(slow_.samples, settings_.motionJerkThreshold);
  if (!detects_) return;
  for (const AccelerometerSample& each : slow_.samples)
    for (FallAlertStateMachine* const machine : alert_state_machines())
      machine->onAccelSample(each.time, each.acceleration);
  if (!jolts_.is_ready()) return;
  for (u32 i = 0; i < impacts_.count(); ++i) {
    FallImpactRecord& impact = impacts_.at(i);
    jolts_.set_peak_time(impact);
    jolts_.fill_features(impact);
    // An incomplete impact stays in the queue and is tried again with the next batch.
    if (impact.is_complete()) evaluate_impact(impact);
  }
  // Removing impacts within the loop would shift the indices of those that follow.
  remove_finished_impacts();
}

// Passes the impact to both state machines; the referee decides which of them may send an alert.
void QVRHMXFall::evaluate_impact(FallImpactRecord& impact) {
  using Impact = FallImpactRecord;
  // A finished impact can remain in the queue behind an unfinished one and must not be evaluated
  // twice.
  if (impact.stages) return;
  if (referee_.cycling.is_enabled()) {
    Impact copy = impact;
    referee_.cycling.processImpact(copy);
  }
  // Set even if the cycling machine is disabled, because a value other than 0 marks the impact as
  // evaluated.
  impact.stages = Impact::kCyclingStateMachine;
  reporter_.sendStatus(impact.impactTimestamp, 0, kImpactComplete);
  impact.activeBefore = jolts_.was_active_before(impact.impactTimestamp);
  // The general machine works on a copy, so the statistics get the record without its changes,
  // along with its result.
  Impact copy = impact;
  statistics_.add(impact, referee_.general.processImpact(copy));
  impact.stages |= Impact::kGeneralStateMachine;
}

// Removes from the front only: if the first two and the fourth impact are finished but the third
// is not, two are dropped and the fourth waits.
void QVRHMXFall::remove_finished_impacts() {
  while (impacts_.count() && impacts_.at(0).stages) impacts_.drop_oldest();
}

void QVRHMXFall::onDeviceMotion(const LowRateDeviceMotionSample& entry) {
  constexpr u64 kSearchWindow = 1'400'000;
  const auto& [q, rate, acceleration, time, is_off, is_moving] = entry;
  QVR_LOG_DETAIL(
      "SENSOR,FallDeviceMotionAlwaysOn,q [%f,%f,%f,%f] userAccel [%f,%f,%f] rotationRate [%f,%f,%f] "
      "inQuiescentMode %d shouldGyroBeOn %d timestamp %llu",
      q.x, q.y, q.z, q.w, acceleration.x, acceleration.y, acceleration.z, kDegreesPerRadian * rate.x,
      kDegreesPerRadian * rate.y, kDegreesPerRadian * rate.z, is_off, is_moving, time);
  is_moving_ = entry.is_moving;
  // As with the acceleration, the oldest attitude is recorded before arm_.add() overwrites it.
  if (arm_.attitudes().is_full()) recorder_.add(arm_.attitudes().at(0).attitude, arm_.attitudes().at(0).time);
  const QVRMatrix3 to_reference = quatToMatrix(entry.attitude, -1);
  arm_.add(entry, to_reference, arm_direction_sign());
  finder_.add({.time = entry.time, .up = to_reference.row(2), .down = quatDownAxis(entry.attitude)});
  // The minimum keeps the subtraction from wrapping: at time 1'000'000 the limit is 0, at
  // 2'000'000 it is 600'000.
  finder_.discard_decelerations(entry.time - std::min(entry.time, kSearchWindow));
  // Comes after both calls of add(), so that the features include this sample.
  for (u32 i = 0; i < impacts_.count(); ++i) arm_.fill_features(impacts_.at(i), finder_.peak_deceleration());

  const auto window = rotations_.add(to_reference.row(0), entry.time);  // the x axis of the reference frame
  for (FallAlertStateMachine* const machine : alert_state_machines()) {
    machine->onMotionSample(entry.user_acceleration, arm_.tilt());
    if (window) machine->onEventWindow(*window);
  }
}

void QVRHMXFall::add_rotation(const GyroscopeSample& sample) {
  recorder_.add(sample);
  // The recorder gets all samples, but only every second one goes on to the measurement of
  // rotation.
  is_rotation_skipped_ = !is_rotation_skipped_;
  if (is_rotation_skipped_) return;
  if (const auto turning = rotation_variation_.add(kRadiansPerDegree * sample.rate))
    for (FallAlertStateMachine* const machine : alert_state_machines())
      machine->onNoMotionValue(sample.time, *turning);
}

void QVRHMXFall::discard_rotation_rates() {
  recorder_.clear_rotations();
  // Drops the unfinished window, so that rates from before and after this call are not mixed in
  // one value.
  rotation_variation_ = {};
}

void QVRHMXFall::onPressureSample(const PressureReading& sample) {
  // Added first, because the machines get the whole history and expect the new sample in it.
  pressures_.push(sample);
  for (FallAlertStateMachine* const machine : alert_state_machines()) machine->onPressureSamples(pressures_);
}

// Unlike the pressure, step counts are not kept here but passed straight on with their time.
void QVRHMXFall::onStepCount(u32 count, u64 time) {
  for (FallAlertStateMachine* const machine : alert_state_machines()) machine->onStepCountUpdate(count, time);
}
