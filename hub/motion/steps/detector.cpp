#include "hub/motion/steps/detector.h"

void QVRStepDetector::attach(SpectrumConsumers& consumers) {
  consumers.attach(energy_meter_);
  consumers.attach(stride_context_);
  consumers.attach(quiet_);
}

void QVRStepDetector::processEpoch(u64 sample_period) {
  const u32 epoch = static_cast<u32>(epochLength());
  counter_.begin_epoch();
  cadence_.estimate_cadence(counter_.state() == StepCounter::kSteady);
  stride_.update_posture(cadence_.mode() != StepCadence::kNoSteps, steps_this_epoch_ != 0,
                         front_end_.upward_component_of_thumb_side());
  steps_this_epoch_ = 0;
  if (!cadence_.update_mode()) {
    reset();
    if (epoch == 64) update_workout_break_state(0);
    return;
  }

  if (cadence_.has_axis_changed()) counter_.switch_axis();
  if (cadence_.is_other_axis_better()) counter_.reset_threshold();
  const s32 before = counter_.totalSteps();
  const u32 end = counter_.processSamples(sample_period);
  const u32 counted = static_cast<u32>(counter_.totalSteps() - before);

  const EnergyClass energy_class = classify_energy();
  const bool is_false = false_steps_.evaluate(counted > 0, energy_class, profile_);
  if (is_false) {
    counter_.remove_steps(static_cast<s32>(counted));
    totals_.withdrawn = static_cast<u8>(std::min(counted, 255u));
  }
  totals_.false_step_flags = false_steps_.flags();
  totals_.energy_class = energy_class;
  steps_this_epoch_ = is_false ? 0 : counted;
  measure_stride(end - std::min(end, epoch), std::min(end, epoch));
  add_epoch_to_totals();
  if (epoch == 64) update_workout_break_state(steps_this_epoch_);
  cadence_.store_peaks();
}

void QVRStepDetector::reset() {
  cadence_.reset();
  counter_.reset();
  false_steps_.evaluate(false, kNoVibration, profile_);
}

void QVRStepDetector::setWorkoutType(u8 type) {
  if (type == profile_.workoutType) return;
  profile_.workoutType = type;
  configure();
}

void QVRStepDetector::set_alternate_profile(u32 setting) {
  if (setting == profile_.alternateProfileSetting) return;
  profile_.alternateProfileSetting = setting;
  configure();
}

void QVRStepDetector::configure() {
  counter_.restart();  // the number of steps to confirm may have changed
  cadence_.configure();
  setEpochLength();
}

void QVRStepDetector::setEpochLength() {
  if (epochLength() == 64)
    quiet_.start(front_end_.time());
  else
    quiet_.stop();
}

// Classifies vibrations of the arm that are not explained by steps. A class must occur in two consecutive epochs.
EnergyClass QVRStepDetector::classify_energy() {
  constexpr float kRaised = -0.959931f;  // tilt of the arm in radians: 55 degrees below the horizontal
  if (epochLength() != 128 && !totals_.epochs) return kNoVibration;
  const auto [low, high, ratio, pedalling] = energy_meter_.filteredEnergy();
  EnergyClass now = kNoVibration;
  if (low >= 0.01f && low <= 75 && pedalling <= 76.8f) {
    const bool shakes = high > 0.01f;
    if (shakes && ratio > 0.1f)
      now = kFastVibration;
    else if (front_end_.arm_tilt() > kRaised)
      now = shakes && ratio > 0.03f ? kMixedVibrationOfRaisedArm : kSlowVibrationOfRaisedArm;
  }
  if (now == raw_energy_class_) energy_class_ = now;
  raw_energy_class_ = now;
  return energy_class_;
}

void QVRStepDetector::measure_stride(u32 first, u32 samples) {
  epoch_distance_ = 0;
  if (!steps_this_epoch_) return;
  const QVRAxisWindows& axes = front_end_.axes50();
  const float steps = static_cast<float>(steps_this_epoch_);
  stride_context_.cadence = steps / counter_.stepping_seconds();

  float variance = 0;
  for (const auto& axis : axes.axes)
    variance += QVR_window_range_variance(axis, first, samples, 1 / static_cast<float>(samples));
  stride_.update_estimate(std::sqrt(variance / 3), stride_context_.running, profile_.userHeight,
                          front_end_.upward_component_of_thumb_side());
  epoch_distance_ = stride_.posture_corrected_length() * steps / 100;
}

void QVRStepDetector::add_epoch_to_totals() {
  const float seconds = counter_.stepping_seconds();
  totals_.steps = static_cast<u32>(counter_.totalSteps());
  totals_.seconds += seconds;
  totals_.new_seconds += seconds;
  totals_.new_steps += steps_this_epoch_;
  totals_.new_distance += epoch_distance_;
  totals_.stride_sum += static_cast<s32>(steps_this_epoch_) * static_cast<s32>(stride_.estimated_length());
  totals_.stride_average =
      totals_.new_steps ? static_cast<u8>(totals_.stride_sum / static_cast<s32>(totals_.new_steps)) : 0;
  ++totals_.epochs;

  const u64 start = counter_.boutStart();
  if (!start)
    totals_.first_step = totals_.previous_start;
  else
    totals_.first_step = totals_.first_step ? std::min(totals_.first_step, start) : start;
}

StepTotals QVRStepDetector::consume_totals() {
  const StepTotals taken = totals_;
  totals_ = {.steps = taken.steps,
             .seconds = taken.seconds,
             .previous_start = taken.new_steps ? taken.first_step : 0};
  return taken;
}

void QVRStepDetector::update_workout_break_state(u32 steps) {
  if (quiet_.is_quiet(front_end_.time(), steps, static_cast<u32>(counter_.pendingSteps()))) reset();
}
