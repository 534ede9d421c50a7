#include "hub/motion/steps/cadence.h"

using namespace steps;

void StepCadence::estimate_cadence(bool is_counting) {
  if (profile_.alternateProfile())
    summarize_alternate_peaks();
  else
    summarize(is_counting ? 0.5f : 0.55f);
}

bool StepCadence::update_mode() {
  has_new_axis_ = is_other_axis_better_ = false;
  if (profile_.alternateProfile()) {
    select_alternate_axis();
  } else {
    store_axis_peaks();
    if (!select_axis()) return false;
  }
  is_consistent_ = has_consistent_peaks();
  update_candidate();
  result_ = counts_as_steps() ? classify_candidate() : kNone;
  return true;
}

void StepCadence::configure() {
  if (profile_.alternateProfile() || !profile_.keeps_arms_low()) return;
  low_limit_ = 2;
  high_limit_ = 4;
  min_frequency_ = 0.4f;
}

void StepCadence::reset() {
  axis_ = -1;
  mode_ = kNoSteps;
  harmonic_ratio_ = 0;
  axis_history_ = {};
  accept_streak_ = 0;
  reject_grace_ = 2;
}

const QVRSpectralPeak& StepCadence::latest_peak(s32 axis) const {
  static constexpr QVRSpectralPeak kNothing;
  return axis < 0 || !axis_history_[axis].count() ? kNothing : axis_history_[axis].newest();
}

void StepCadence::summarize_alternate_peaks() {
  const QVRPeakSummary::Limits limits = {6, 0.5f, true};
  use_quarter_rate_ = false;
  sum50_.summarize(peaks_.peaks50[kSumSpectrumIndex], limits);
  x50_.summarize(peaks_.peaks50[0], limits);
  y50_.summarize(peaks_.peaks50[1], limits);
  sum25_.summarize(peaks_.peaks25[kSumSpectrumIndex], limits);

  float level = sum50_.level;
  if (level < 0.0001f) {
    sum50_ = x50_.level > y50_.level ? x50_ : y50_;
    level = std::max(sum50_.level, sum25_.level);
  }
  const auto is_unclear = [&](const SpectralPeaks& list) {
    return list[0].quality < 0.5f && list[1].quality < 0.5f;
  };
  const bool is_alone = sum50_.strong.frequency > 3 && peaks_.peaks50[kSumSpectrumIndex][1].frequency == 0;
  mode_ = (is_unclear(list(0)) && is_unclear(list(1))) || is_alone || level <= 1.8f ? kNoSteps : kArmSwings;
}

void StepCadence::summarize(float min_quality) {
  constexpr float kHighestDouble = 4.66667f;
  sum50_.summarize(peaks_.peaks50[kSumSpectrumIndex], {8, 0.5f, false});
  y_soft50_.summarize(peaks_.peaks50[1], {8, 0.166667f, false});
  sum25_.summarize(peaks_.peaks25[kSumSpectrumIndex], {2.4f, 0.6f, false});
  both_strong_ = sum50_.strong.quality > 0.6f && sum50_.twice.quality > 0.6f;
  const auto kept = [](float frequency) { return frequency > kHighestDouble ? 0 : frequency; };
  double25_.push(kept(sum25_.twice.frequency));
  double50_.push(kept(sum50_.twice.frequency));

  const float level = sum50_.level;
  const bool has_one_peak = peaks_.peaks50[kSumSpectrumIndex][1].quality < 0.5f;
  use_quarter_rate_ =
      (profile_.keeps_arms_low() && has_one_peak) ||
      (!both_strong_ && sum25_.level > 2 &&
       (level < 3.6f ||
        (level < 7.2f && isHalf(sum25_.twice.frequency, sum50_.twice.frequency, kNarrowFrequencyTolerance))));

  const bool is_weak = (list(kSumSpectrumIndex)[0].quality < min_quality &&
                        list(kSumSpectrumIndex)[1].quality < min_quality) ||
                       (sum50_.strong.frequency > 2 && peaks_.peaks50[kSumSpectrumIndex][1].frequency == 0);
  select_mode(use_quarter_rate_ ? sum25_.level : level, is_weak);
}

// Chooses the mode and the limits of the step frequency, which depend on the strength of the steps: stronger steps are
// faster.
void StepCadence::select_mode(float level, bool is_weak) {
  struct Limits {
    float low, least;
  };
  constexpr Limits kSlow = {0.8f, 0.4f}, kStroll = {1.2f, 0.5f}, kWalk = {1.5f, 0.6f}, kRun = {2, 0.85f};
  const auto between = [&](Limits from, Limits to, float part) {
    low_limit_ = to.low * part + from.low * (1 - part);
    min_frequency_ = to.least * part + from.least * (1 - part);
  };
  const auto walk = [&] { between(kStroll, kWalk, std::min((level - 2.8f) / 4.4f, 1.f)); };

  if (profile_.keeps_arms_low()) {  // the frequency limits do not depend on `level` in this case
    mode_ = kModerateSteps;
    return;
  }
  if (profile_.forceStepping) {
    mode_ = kModerateSteps;
    walk();
  } else if (!is_weak && level > 11.3f) {
    mode_ = kVeryStrongSteps;
    between(kWalk, kRun, 1);
  } else if (!is_weak && level > 7.2f) {
    mode_ = kStrongSteps;
    between(kWalk, kRun, std::min((level - 7.2f) / 4.1f, 1.f));
  } else if (!is_weak && level > 2.8f) {
    mode_ = kModerateSteps;
    walk();
  } else {
    const bool is_slow = level > 2 && (use_quarter_rate_ || sum50_.strong.frequency <= level - 0.4f);
    mode_ = !is_weak && is_slow ? kWeakSteps : kNoSteps;
    between(kSlow, kStroll, std::min((level - 2) / 0.8f, 0.8f));
  }
  high_limit_ = 2 * low_limit_;
}

void StepCadence::select_alternate_axis() {
  constexpr float kClearly = 1.25f;
  const float x = x50_.level, y = y50_.level;
  if (axis_ == 1)
    axis_ = x <= kClearly * y ? 1 : 0;
  else if (axis_ == 0)
    axis_ = y > kClearly * x ? 1 : 0;
  else
    axis_ = x <= y ? 1 : 0;
}

void StepCadence::store_axis_peaks() {
  previous_period_ = period_;
  const float highest_magnitude = list(kSumSpectrumIndex)[0].magnitude;
  const float highest = highest_step_frequency(
      filterPeaks(list(kSumSpectrumIndex), PeakOrder::kAscendingFrequency, 0.2f * highest_magnitude, 0.55f));
  for (u32 axis = 0; axis < 3; ++axis) {
    const SpectralPeaks& peaks = list(axis);
    const auto is_step = [&](const QVRSpectralPeak& peak) {
      return peak.frequency > min_frequency_ && peak.frequency <= highest && peak.quality > 0.5f;
    };
    const auto* found = std::find_if(peaks.begin(), peaks.end(), is_step);
    PeakHistory& history = axis_history_[axis];
    history.push(found == peaks.end() ? peaks[0] : *found);
    if (!history.is_full()) history.push(history.at(0));
  }
}

float StepCadence::highest_step_frequency(const SpectralPeaks& rising) {
  if (rising[1].frequency < min_frequency_)
    return std::max(high_limit_, rising[0].frequency) + kNarrowFrequencyTolerance;
  if (mode_ == kVeryStrongSteps) return high_limit_;
  const bool is_second_weak =
      rising[1].quality < 0.6f && rising[1].magnitude < 0.4f * list(kSumSpectrumIndex)[0].magnitude;
  const bool is_third_double = rising[2].frequency > min_frequency_ &&
                               isHalf(rising[0].frequency, rising[2].frequency, kNarrowFrequencyTolerance);
  const float harmonic = rising[is_third_double && is_second_weak ? 2 : 1].frequency;
  high_limit_ = std::min(harmonic + kNarrowFrequencyTolerance, high_limit_ + 0.4f);
  return high_limit_;
}

float StepCadence::axisMagnitude(s32 axis) const {
  const PeakHistory& history = axis_history_[axis];
  const QVRSpectralPeak &before = history.at(0), &now = history.newest();
  return sameFrequency(before.frequency, now.frequency) ? (before.magnitude + now.magnitude) / 2
                                                        : now.magnitude;
}

// Chooses the axis that shows the steps best. Keeps the axis of the last epoch unless another axis is clearly better.
// Returns false if no axis oscillates.
bool StepCadence::select_axis() {
  const auto score = [&](s32 axis) {
    return latest_peak(axis).magnitude * (latest_peak(axis).quality + 0.5f);
  };
  best_axis_ = 0;
  for (s32 axis = 1; axis < 3; ++axis)
    if (score(axis) > score(best_axis_)) best_axis_ = axis;
  if (latest_peak(best_axis_).frequency <= 0) return false;

  is_other_axis_better_ = axis_ != best_axis_;
  if (is_other_axis_better_) {
    const float faster = latest_peak(best_axis_).frequency - latest_peak(axis_).frequency;
    const float factor = faster > kWideFrequencyTolerance    ? 1.25f
                         : faster < -kWideFrequencyTolerance ? 0.75f
                                                             : 1;
    has_new_axis_ = axis_ < 0 ||
                    factor * latest_peak(best_axis_).magnitude / latest_peak(axis_).magnitude > 1.35f ||
                    factor * axisMagnitude(best_axis_) / axisMagnitude(axis_) > 1.2f;
    if (has_new_axis_) axis_ = best_axis_;
  }
  period_ = 1 / latest_peak(axis_).frequency;
  return true;
}

void StepCadence::update_candidate() {
  const SpectralPeaks rising = filterPeaks(axis_peaks(), PeakOrder::kAscendingFrequency, 0, 0.5f);
  candidate_ = strongPeak(rising, axis_peaks()[0].magnitude);
  double_candidate_ = doublePeak(rising, candidate_.frequency);
}

// Returns whether the movement counts as steps. In some workouts, every movement does. Otherwise, the movement
// has to look like steps, but a few epochs of other movement are tolerated.
bool StepCadence::counts_as_steps() {
  constexpr u32 kTrusted = 2, kForgiven = 2;
  if (profile_.alternateProfile() || profile_.is_on_foot() || profile_.keeps_arms_low()) return true;
  if (mode_ == kNoSteps) {
    accept_streak_ = 0;
    reject_grace_ = 2;
    return true;
  }
  if (is_step_pattern()) {
    ++accept_streak_;
    reject_grace_ = 0;
    return true;
  }
  if (accept_streak_ >= kTrusted && reject_grace_ < kForgiven) {
    ++reject_grace_;
    return true;
  }
  mode_ = kNoSteps;
  harmonic_ratio_ = 0;
  return false;
}

// Returns whether the steps are strong enough for this frequency: faster steps shake the arm more.
bool StepCadence::is_amplitude_sufficient(float frequency) const {
  return sum50_.level >= 6.12f * frequency - 10.99f;
}

bool StepCadence::is_step_pattern() const {
  float frequency = latest_peak(axis_).frequency;
  const float twice = sum50_.twice.frequency;
  if (!use_quarter_rate_ && 0 < twice && twice < frequency) frequency = twice;

  const auto is_strong_enough = [&] {
    if (frequency > 2) {
      if (sameFrequency(frequency / 2, axis_history_[axis_].at(0).frequency)) return true;
      if (!is_amplitude_sufficient(frequency)) return false;
    }
    if (frequency < 1.5f || (candidate_.quality > 0.6f && double_candidate_.quality > 0.6f)) return true;
    const float together = std::sqrt(candidate_.magnitude) + std::sqrt(double_candidate_.magnitude);
    return std::max(together, std::sqrt(latest_peak(axis_).magnitude)) >= 0.75f * frequency - 0.28f;
  };
  if (!is_strong_enough()) return false;
  return use_quarter_rate_ || (twice > 0 && sum50_.strong.frequency < 4) || peaks_.lowSum50 > 3 ||
         peaks_.highSum50 <= 2.2f * peaks_.lowSum50;
}

// Determines whether an oscillation of the axis corresponds to one step or to two: the body moves up and down with each
// step, but the arm swings only once in two steps. In the second case, the step frequency is twice the frequency of the
// oscillation. Faster steps shake the arm more, so this frequency only counts if the arm shakes strongly enough for it.
StepCadence::Result StepCadence::classify_candidate() {
  harmonic_ratio_ = 0;
  if (mode_ == kNoSteps) return kNone;
  if (profile_.keeps_arms_low()) {
    if (list(2)[0].magnitude > list(1)[0].magnitude && candidate_.frequency > 1.2f) return kNone;
  } else if (candidate_.frequency > 0.8f && peaks_.peaks50[kSumSpectrumIndex][0].magnitude < 1.2f) {
    return kOneStepPerCycle;
  }
  if (candidate_.frequency > 1.2f * low_limit_) return kOneStepPerCycle;
  if (const Result result = classifyPeak(axis_peaks(), candidate_)) return result;
  if (const Result result = classifyPeak(peaks_.peaks50[kSumSpectrumIndex], sum50_.strong)) return result;
  if (const Result result = classify_by_history(); result > kUnclear) return result;
  const float twice = double_candidate_.frequency;
  if (!use_quarter_rate_ && twice > 0 && !is_amplitude_sufficient(twice)) return kOneStepPerCycle;
  if (harmonicHistory(axis_peaks()) || harmonicHistory(peaks_.peaks50[kSumSpectrumIndex]))
    return kTwoStepsPerCycle;
  const bool goes_on = sameFrequency(1 / previous_period_, 1 / period_) && result_ == kTwoStepsPerCycle;
  if (!goes_on && (latest_peak(axis_).frequency >= low_limit_ || profile_.keeps_arms_low()))
    return kOneStepPerCycle;
  harmonic_ratio_ = 1;
  return kTwoStepsPerCycle;
}

StepCadence::Result StepCadence::classifyPeak(const SpectralPeaks& list, const QVRSpectralPeak& peak) const {
  if (peak.quality < 0.55f) return kUnclear;
  if (peak.frequency > 0.5f * min_frequency_ &&
      isHalf(peak.frequency, latest_peak(axis_).frequency, 0.17857143f))
    return kOneStepPerCycle;
  if (peak.frequency < 2.5f * min_frequency_ ||
      !near(peak.frequency, candidate_.frequency, kNarrowFrequencyTolerance))
    return kNone;

  const auto is_odd_harmonic = [&](const QVRSpectralPeak& other) {
    const bool is_other = !sameFrequency(peak.frequency, other.frequency) &&
                          other.frequency >= min_frequency_ && other.frequency >= peak.frequency &&
                          !isHalf(peak.frequency, other.frequency, 0.29761904f);
    const bool is_between = near(other.frequency, 1.5f * peak.frequency, kNarrowFrequencyTolerance) ||
                            near(other.frequency, 2.5f * peak.frequency, kNarrowFrequencyTolerance);
    return is_other && is_between && other.magnitude > 0.3f * peak.magnitude && other.quality > 0.5f;
  };
  return std::any_of(list.begin(), list.end(), is_odd_harmonic) ? kOddHarmonics : kNone;
}

// Classifies the oscillation by the spectral peaks of the samples at 25 Hz, but only if the samples at 50 Hz have a
// peak at the oscillation's frequency both in this epoch and two epochs earlier.
StepCadence::Result StepCadence::classify_by_history() const {
  if (mode_ != kWeakSteps && mode_ != kModerateSteps) return kNone;
  const float frequency = latest_peak(best_axis_).frequency;
  const QVRSpectralPeak *now = nullptr, *before = nullptr, *on_axis = nullptr;
  for (u32 k = 0; k < 3; ++k) {
    const auto find_near = [&](const QVRSpectralPeak& peak, float min_quality, const QVRSpectralPeak*& last) {
      if (near(frequency, peak.frequency, kNarrowFrequencyTolerance) && peak.quality >= min_quality)
        last = &peak;
    };
    find_near(peaks_.peaks50[kSumSpectrumIndex][k], 0.55f, now);
    find_near(previous_top_peaks_[kSumSpectrumIndex][k], 0.55f, before);
    find_near(previous_top_peaks_[best_axis_][k], 0, on_axis);
  }
  if (!now || !before || !on_axis || !(on_axis->magnitude > 0.3f * before->magnitude)) return kNone;
  return classifyPeak(peaks_.peaks25[kSumSpectrumIndex], sum25_.strong);
}

// Searches for the step frequency among the harmonics. It can be hidden there when the arm swings freely.
StepCadence::Result StepCadence::harmonicHistory(const SpectralPeaks& list) {
  for (const QVRSpectralPeak& peak : list) {
    if (peak.quality < 0.5f || !sameFrequency(2 * candidate_.frequency, peak.frequency)) continue;
    if (peak.frequency > high_limit_ ||
        !isHalf(latest_peak(axis_).frequency, peak.frequency, kWideFrequencyTolerance))
      return kNone;
    if (!use_quarter_rate_ && !is_amplitude_sufficient(peak.frequency)) return kNone;
    harmonic_ratio_ = latest_peak(axis_).magnitude / peak.magnitude;
    return kTwoStepsPerCycle;
  }
  return kNone;
}

void StepCadence::store_peaks() {
  previous_top_peaks_ = top_peaks_;
  for (u32 axis = 0; axis < 4; ++axis) {
    const SpectralPeaks rising = filterPeaks(peaks_.peaks50[axis], PeakOrder::kAscendingFrequency, 0, 0.5f);
    std::copy_n(rising.begin(), top_peaks_[axis].size(), top_peaks_[axis].begin());
  }
}

bool StepCadence::has_consistent_peaks() const {
  if (!profile_.is_on_foot()) return false;
  const auto repeats = [](const QVRSampleWindow<4>& a, const QVRSampleWindow<4>& b) {
    for (u32 k = 0; k < a.count(); ++k) {
      u32 related = 0;
      for (u32 j = 0; j < a.count(); ++j)
        related += harmonicallyRelated(a.at(k), a.at(j)) || harmonicallyRelated(a.at(k), b.at(j));
      if (a.at(k) != 0 && related > 2) return true;
    }
    return false;
  };
  return repeats(double25_, double50_) || repeats(double50_, double25_);
}
