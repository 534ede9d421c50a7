#include "hub/motion/activity/aggregate.h"

#include <cstring>
#include <utility>

constinit const QVRActivityAggregate* QVRActivityAggregate::running = nullptr;

QVRActivityAggregate::QVRActivityAggregate(ActivityListener& listener, SpectrumConsumers& consumers)
    : listener_(listener), consumers_(consumers) {
  consumers.attach(peaks_);
  consumers.attach(forearm_);
  extractor_.attach(consumers);
  step_detector.attach(consumers);
}

void QVRActivityAggregate::add(Vector3 acceleration, u64 time) {
  if (time > last_sample_ + kMaxSampleGapTime) reset_user_state();
  measure_sample_interval(time);
  batch_[batched_++] = acceleration;
  if (batched_ < kBatchSize) return;
  batched_ = 0;
  front_end_.processBatch(batch_, time);
  samples50_ += kBatchSize / 2;
  run();
}

// Called after a gap in the samples, during which the wearer may have ended a workout.
void QVRActivityAggregate::reset_user_state() {
  batched_ = 0;
  clear_workout_history();
}

// Discards everything from which workouts are detected.
void QVRActivityAggregate::clear_workout_history() {
  classifier.sessions.clear_epochs();
  clear_pace_history();
}

// Measures the sample interval as the mean of sixteen intervals. Implausible intervals do not count; they occur when
// samples are lost, for example.
void QVRActivityAggregate::measure_sample_interval(u64 time) {
  constexpr u64 kMinInterval = 8'333, kMaxInterval = 12'500;
  constexpr u32 kIntervals = 16;
  const u64 interval = time - last_sample_;
  last_sample_ = time;
  if (interval < kMinInterval || interval > kMaxInterval) return;
  interval_sum_ += interval;
  if (++interval_count_ < kIntervals) return;
  mean_interval_ = static_cast<u32>(interval_sum_ / kIntervals);
  interval_sum_ = interval_count_ = 0;
}

void QVRActivityAggregate::run() {
  bool is_classified = false;
  if (front_end_.axes50().is_full()) {
    const u32 period = static_cast<u32>(step_detector.epochLength());
    const bool has_spectra = samples50_ % period == 0, is_epoch = samples50_ % kSamplesPerEpoch == 0;
    if (has_spectra) QVR_distribute_spectra(front_end_, consumers_);
    if (is_epoch) {
      front_end_.processEpoch();
      listener_.on_epoch(result_);
      if (classificationEnabled) classify();
      is_classified = classificationEnabled;
    }
    if (has_spectra) count_steps();
    if (samples50_ % (2 * kSamplesPerEpoch) == 0) samples50_ = 0;
  }
  notify_listener(is_classified);
  if (is_classified) {
    const StepRecord record = accounting.accountSteps(step_detector, front_end_.time());
    classifier.sessions.add_pace(front_end_.time(), accounting.pace_history());
    listener_.on_steps(record);
  }
  listener_.on_workout_break_state(step_detector.workout_break_state());
}

void QVRActivityAggregate::classify() {
  QVR_LOG("Motion classification at 128 samples at 50hz\n");
  forearm_.fill_result(result_);
  classifier.classify(static_cast<float>(stepCount()), accounting.pace_history(), front_end_.time());
  listener_.on_acceleration_variances(front_end_.axes100().variances());
  if (light_count_) light_average_ = static_cast<u16>(light_sum_ / light_count_);
  light_sum_ = light_count_ = 0;
}

void QVRActivityAggregate::count_steps() {
  constexpr u32 kFastest = 16'667, kSlowest = 25'000;  // in microseconds
  const u32 period = 2 * mean_interval_;
  if (period >= kFastest && period < kSlowest)
    sample_period50_ = period;
  else
    QVR_LOG("Unsupported sample rate");
  step_detector.processEpoch(sample_period50_);
}

MotionStateRecord QVRActivityAggregate::build_record() const {
  MotionStateRecord record;
  const u64 time = classifier.classifyTime();
  const u32 code = classifier.reportedCode();
  record.activityCode = code;
  record.valid = time ? 2 : 0;
  record.fastTravel = code == kRidingInVehicle;
  record.moving = !(code & kNotMoving);
  record.posture = result_.posture;
  record.classifyTime = time;
  record.lightAverage = light_average_;
  record.subStateKind = classifier.sub_state().kind;
  record.subStateReason = classifier.sub_state().reason;
  if (!is_workout_overridden_) {
    const SessionReport& session = classifier.sessions.report();
    record.sessionCode = session.code;
    record.sessionStart = session.start;
    record.sessionReportTime = session.time;
  }
  if (simulated_.is_on) record = simulated_.record;
  if (simulated_sub_state_.is_on) record.subStateKind = simulated_sub_state_.kind;
  return record;
}

void QVRActivityAggregate::notify_listener(bool is_classified) {
  const MotionStateRecord before = result_.state;
  result_.state = build_record();
  result_.time = front_end_.time();
  if (is_classified || std::memcmp(&before, &result_.state, sizeof before) != 0)
    listener_.on_activity_changed(result_);
  const u64 session = result_.state.sessionReportTime;
  if (session && session != before.sessionReportTime) listener_.on_workout_detected();
  listener_.on_result(result_);
}

void QVRActivityAggregate::add_light(u16 lux) {
  light_sum_ += lux;
  ++light_count_;
}

void QVRActivityAggregate::override_workout(u32 workout) {
  const bool was_overridden = std::exchange(is_workout_overridden_, workout != 0);
  // The workout that the host ends must not be reported as a newly detected one.
  if (was_overridden && !workout) clear_workout_history();
  step_detector.setWorkoutType(static_cast<u8>(workout));
  select_peak_band();
}

void QVRActivityAggregate::set_alternate_profile(u8 setting) {
  step_detector.set_alternate_profile(setting);
  select_peak_band();
}

// Push strokes are slower than steps. Whether strokes are counted depends on both the wearer's profile and the workout.
void QVRActivityAggregate::select_peak_band() {
  peaks_.band = {0.4f, step_detector.profile().alternateProfile() ? 3.f : 12.f};
}

void QVRActivityAggregate::simulate_activity(bool on, u32 code) {
  simulated_.is_on = on;
  simulated_.record = {};
  simulated_.record.activityCode = code;
  simulated_.record.lightAverage = 0;
  simulated_.record.valid = simulated_.record.mounted_valid = 2;
  simulated_.record.simulated_state = simulated_.record.simulated_posture = 2;
}

void QVRActivityAggregate::simulate_motion_sub_state(bool on, u8 kind) { simulated_sub_state_ = {on, kind}; }

void QVRActivityAggregate::clear_pace_history() {
  accounting.clear();
  classifier.sessions.clear_pace_history();
}
