// Detects steps and their cadence from the peaks in the spectra of this epoch and the previous ones.
#pragma once
#include "hub/motion/maths/sample_window.h"
#include "hub/motion/steps/peak_lists.h"
#include "hub/motion/steps/profile.h"

class StepCadence {
 public:
  StepCadence(const QVRSpectralPeakFinder& peaks, const StepProfile& profile)
      : peaks_(peaks), profile_(profile) {}

  // Must be called once an epoch, before the steps are counted.
  void estimate_cadence(bool is_counting);
  bool update_mode();  // returns false if no axis oscillates; the history must then be discarded
  void store_peaks();  // must be called after the steps were counted
  void configure();    // must be called when the workout has changed
  void reset();

  enum Mode : u8 {  // how oscillations are counted
    kNoSteps,
    kWeakSteps,
    kModerateSteps,
    kStrongSteps,
    kVeryStrongSteps,
    kArmSwings,  // of the arms; see StepProfile::alternateProfile()
  };
  Mode mode() const { return mode_; }
  void set_mode(Mode mode) { mode_ = mode; }
  s32 axis() const { return axis_; }  // the axis that shows the steps best; -1: none
  bool has_axis_changed() const { return has_new_axis_; }
  bool is_other_axis_better() const {
    return is_other_axis_better_;
  }  // whether another axis shows the steps better
  const QVRSpectralPeak& selected_axis_spectral_peak() const { return latest_peak(axis_); }
  const QVRSpectralPeak& candidate() const { return candidate_; }
  float period() const { return period_; }  // in seconds
  // Returns the ratio between the oscillation's magnitude and that of its harmonic at twice the frequency. If the ratio
  // is at least 1, the oscillation is a swing of the arm, which corresponds to two steps.
  float harmonicRatio() const { return harmonic_ratio_; }
  float lowLimit() const { return low_limit_; }  // lower limit of the step frequency
  bool bothStrong() const { return both_strong_; }
  // Returns whether the peaks were consistent for several epochs.
  bool consistentPeaks() const { return is_consistent_; }
  float peakThreshold() const { return consistentPeaks() ? 0.1f : 0.15f; }
  const SpectralPeaks& axis_peaks() const { return list(std::max(axis_, 0)); }
  const QVRSpectralPeakFinder& peaks() const { return peaks_; }

  const QVRPeakSummary& sum50() const { return sum50_; }
  const QVRPeakSummary& ySoft50() const { return y_soft50_; }

 private:
  using PeakHistory = QVRRingBuffer<QVRSpectralPeak, 2>;
  using TopPeaks = std::array<std::array<QVRSpectralPeak, 3>, 4>;
  enum Result : u32 { kNone, kUnclear, kOddHarmonics = 3, kOneStepPerCycle = 4, kTwoStepsPerCycle = 5 };

  void summarize_alternate_peaks();
  void summarize(float min_quality);
  void select_mode(float level, bool is_weak);
  bool has_consistent_peaks() const;
  void select_alternate_axis();
  void store_axis_peaks();
  float highest_step_frequency(const SpectralPeaks& rising);
  bool select_axis();
  void update_candidate();
  bool counts_as_steps();
  bool is_amplitude_sufficient(float frequency) const;
  bool is_step_pattern() const;
  Result classify_candidate();
  Result classifyPeak(const SpectralPeaks& list, const QVRSpectralPeak& peak) const;
  Result classify_by_history() const;
  Result harmonicHistory(const SpectralPeaks& list);
  float axisMagnitude(s32 axis) const;

  const SpectralPeakSet& current() const { return use_quarter_rate_ ? peaks_.peaks25 : peaks_.peaks50; }
  const SpectralPeaks& list(u32 axis) const { return current()[axis]; }
  const QVRSpectralPeak& latest_peak(s32 axis) const;

  const QVRSpectralPeakFinder& peaks_;
  const StepProfile& profile_;

  Mode mode_ = kNoSteps;
  s32 axis_ = -1, best_axis_ = 0;
  bool has_new_axis_ = false, is_other_axis_better_ = false;
  bool use_quarter_rate_ = false, both_strong_ = false, is_consistent_ = false;
  float harmonic_ratio_ = 0;
  Result result_ = kNone;
  u32 accept_streak_ = 0, reject_grace_ = 0;

  QVRSpectralPeak candidate_, double_candidate_;
  QVRPeakSummary sum50_, x50_, y50_, y_soft50_, sum25_;
  float low_limit_ = 0, high_limit_ = 0, min_frequency_ = 0;
  float period_ = 0, previous_period_ = 0;
  std::array<PeakHistory, 3> axis_history_;
  TopPeaks top_peaks_{}, previous_top_peaks_{};
  // Frequencies of the spectral peak at twice the step frequency in the last four epochs. `double25_` is measured with
  // the samples at 25 Hz, `double50_` with those at 50 Hz.
  QVRSampleWindow<4> double25_, double50_;
};
