#include "hub/motion/steps/counter.h"

using namespace steps;

void StepCounter::begin_epoch() {
  bout_start_ = bout_end_;
  if (profile_.alternateProfile()) arm_gate_.begin_epoch(profile_.workoutType == 14);
}

u32 StepCounter::processSamples(u64 sample_period) {
  const QVRAxisWindows& axes = front_end_.axes50();
  const auto& window = axes.axes[std::max(cadence_.axis(), 0)];
  const s32 count = static_cast<s32>(axes.count()), epoch = profile_.epochLength();
  const s32 end = cadence_.mode() != StepCadence::kNoSteps ? count : std::min(next_ + epoch, count);
  if (profile_.alternateProfile())
    strokes_.select_filter(cadence_.candidate());
  else
    filter_.select_filter(cadence_.selected_axis_spectral_peak().frequency);
  if (end > next_) arm_gate_.set_tilt(front_end_.tiltAngle(50, 0, next_, end - 1));

  for (s32 i = next_; i < end; ++i) {
    time_ = front_end_.time() - sample_period * (count - 1 - i);
    float value;
    if (filter(window.at(i), value)) add(value);
  }
  next_ = std::max(end - epoch, 0);
  return static_cast<u32>(end);
}

bool StepCounter::filter(float sample, float& out) {
  if (!profile_.alternateProfile()) return filter_.filter(sample, out);
  filter_.add(sample);  // it must contain the latest samples when the profile changes
  out = strokes_.filter(sample);
  return true;
}

void StepCounter::restart() {
  trough_ = crest_ = 0;
  pending_ = 0;
  state_ = kIdle;
  reset_threshold();
}

void StepCounter::reset_filter() {
  trough_ = crest_ = 0;
  armed_ = false;
  filter_.restart();
}

void StepCounter::reset() {
  restart();
  reset_filter();
  amplitude_threshold_ = 0.15f;
  bout_start_ = bout_end_ = 0;
  trend_ = kOnTime;
  const s32 epoch = profile_.epochLength();
  if (next_ >= epoch) next_ -= epoch;
  if (next_ == 0) filter_.clear_samples();
}

void StepCounter::switch_axis() {
  reset_filter();
  filter_.clear_samples();
  const auto& window = front_end_.axes50().axes[cadence_.axis()];
  for (s32 i = std::max(next_ - static_cast<s32>(StepLowPass::kTaps), 0); i < next_; ++i)
    filter_.add(window.at(i));
}

void StepCounter::add(float value) {
  constexpr float kHysteresis = 0.05f;
  since_step_ = seconds(time_ - last_step_);
  if (state_ != kIdle && has_timed_out()) return restart();

  trough_ = trough_ == 0 ? value : std::min(trough_, value);
  crest_ = crest_ == 0 ? value : std::max(crest_, value);
  const float middle = profile_.alternateProfile() ? 0 : filter_.mean();
  if (!armed_) {
    armed_ = value > middle + kHysteresis;
    return;
  }
  if (value > middle - kHysteresis) return;

  const u64 interval = time_ - last_crossing_;
  last_crossing_ = time_;
  armed_ = false;
  peak_to_peak_ = crest_ - trough_;
  trough_ = crest_ = value;
  if (is_interval_plausible(interval) && peak_to_peak_ > amplitude_threshold_)
    accept_arm_swing();
  else
    reject_swing();
}

bool StepCounter::is_arm_swing_slow() const {
  return cadence_.selected_axis_spectral_peak().frequency < 1.2f && cadence_.consistentPeaks();
}

bool StepCounter::has_timed_out() const {
  if (profile_.alternateProfile()) return since_step_ > 10;
  if (!(cadence_.period() > 0)) return false;
  const float expected = std::max(1 / std::max(cadence_.lowLimit(), 0.8f), cadence_.period());
  return since_step_ > std::min(3.5f * expected, is_arm_swing_slow() ? 4.5f : 3.f);
}

bool StepCounter::is_interval_plausible(u64 interval) const {
  if (profile_.alternateProfile()) return interval > 333'000 && interval < 4'000'000;
  return interval > 200'000 && interval < (is_arm_swing_slow() ? 4'500'000u : 2'500'000u);
}

void StepCounter::reject_swing() {
  if (cadence_.bothStrong()) return;
  if (state_ == kSteady) {
    state_ = kCounting;
    return;
  }
  restart();
}

void StepCounter::accept_arm_swing() {
  adapt_threshold();
  last_step_ = time_;
  const float expected = cadence_.period();
  bool has_missed_step = false;
  if (!profile_.alternateProfile() && pending_ >= 1 && !is_interval_regular(expected, has_missed_step))
    return;
  if (const u32 steps = confirm_steps(expected, has_missed_step)) count(steps);
}

void StepCounter::adapt_threshold() {
  if (profile_.is_on_foot()) return;
  if (profile_.keeps_arms_low()) {
    if (cadence_.axis_peaks()[0].quality > 0.6f) amplitude_threshold_ = 0.12f;
    return;
  }
  amplitude_threshold_ =
      0.8f * amplitude_threshold_ + 0.2f * std::max(0.25f * peak_to_peak_, cadence_.peakThreshold());
}

// Returns whether an oscillation comes at the right time for a step. Oscillations that come too early are combined
// until their intervals add up to a whole step. An oscillation after a long gap does not count, and also removes one of
// the steps that still wait for their confirmation (see confirm_steps()).
bool StepCounter::is_interval_regular(float expected, bool& has_missed_step) {
  const float interval = since_step_;
  if (interval <= 0.8f * expected) {
    slack_ = interval + (trend_ == kOnTime ? 0 : slack_);
    trend_ = kEarly;
    if (slack_ < 0.8f * expected) return false;
    slack_ = 0;
  } else if (trend_ == kEarly) {
    trend_ = kOnTime;
  }

  float excess = 0;
  if (interval >= expected) {
    excess = interval - expected + (trend_ == kLate ? 0 : slack_);
    trend_ = kLate;
  }
  slack_ = excess;
  has_missed_step = 0.8f * expected <= excess && excess < 1.2f * expected;

  const bool is_long = interval >= 2.4f * expected && (interval > 3 * expected || peak_to_peak_ < 0.45f);
  if (is_long && pending_ < profile_.stepsToConfirm() - 1) --pending_;
  return !is_long;
}

u32 StepCounter::confirm_steps(float expected, bool has_missed_step) {
  const s32 needed = profile_.stepsToConfirm();
  if (pending_ < needed - 1) {
    if (pending_++ == 0) first_pending_ = time_;
    state_ = kCollecting;
    return 0;
  }
  if (state_ == kCollecting) {
    if (cadence_.candidate().frequency <= 0) return 0;
    bout_start_ = first_pending_;
    bout_end_ = time_;
    state_ = kCounting;
    return !profile_.alternateProfile() && cadence_.harmonicRatio() >= 1 ? 2 * needed : needed;
  }
  const u64 last = bout_end_;
  state_ = kSteady;
  bout_end_ = time_;
  return profile_.alternateProfile() ? 1 : count_steps_in_swing(expected, has_missed_step, last);
}

u32 StepCounter::count_steps_in_swing(float expected, bool has_missed_step, u64 last) const {
  const float interval = since_step_;
  if (cadence_.candidate().quality >= 0.55f && expected != 0) {
    const auto matches_interval = [&](const QVRSpectralPeak& peak) {
      return peak.quality > 0.55f && near(peak.frequency, 1 / interval, kWideFrequencyTolerance);
    };
    const SpectralPeaks& list = cadence_.axis_peaks();
    if (1.5f * expected < interval && interval <= 2.5f * expected)
      has_missed_step = true;
    else if (2.5f * expected < interval && interval < 3.5f * expected)
      has_missed_step |= std::any_of(list.begin(), list.end(), matches_interval);
  }
  const bool is_arm = cadence_.harmonicRatio() >= 0.3f && seconds(time_ - last) >= 0.65f * expected &&
                      cadence_.selected_axis_spectral_peak().frequency <= 1.15f * cadence_.lowLimit();
  return (has_missed_step ? 2 : 1) * (is_arm ? 2 : 1);
}

void StepCounter::count(u32 steps) {
  if (profile_.alternateProfile() && arm_gate_.is_arm_raised()) {
    arm_gate_.add(steps);
    return;
  }
  if (cadence_.mode() == StepCadence::kNoSteps && !may_count_without_cadence()) return;
  total_steps_ += static_cast<s32>(steps);
  arm_gate_.add(steps);
}

// Returns whether steps count although no cadence was found: in a workout with many breaks, a clear peak in the
// spectrum of the samples at 100 Hz is sufficient.
bool StepCounter::may_count_without_cadence() {
  const auto lineTest = [](const QVRSpectralPeak& peak) {
    return peak.quality > 0.5f && peak.magnitude > 1.5f && peak.magnitude > 2.4f - 6 * (peak.quality - 0.5f);
  };
  const SpectralPeakSet& fast = cadence_.peaks().peaks100;
  if (profile_.epochLength() != 64 || !(lineTest(fast[0][0]) || lineTest(fast[1][0]) || lineTest(fast[2][0])))
    return false;
  cadence_.set_mode(StepCadence::kModerateSteps);
  return true;
}
