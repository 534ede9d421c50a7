// Filters for the samples of an axis. They remove all movements that are faster than steps.
#pragma once
#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/peak_finder.h"
#include "hub/motion/maths/sample_window.h"
#include "hub/motion/maths/statistics.h"
#include "hub/motion/steps/step_filters.h"

// A low-pass filter that is adapted to the cadence.
class CadenceFilter {
 public:
  void select_filter(float frequency);
  void restart() { cadences_.clear(); }
  void clear_samples() { samples_.reset(); }

  void add(float sample) { samples_.push(sample); }
  bool filter(float sample, float& out);  // returns false if there are not enough samples yet
  float mean() const { return samples_.mean(); }

 private:
  QVRWindowStats<StepLowPass::kTaps> samples_;
  QVRSampleWindow<5> cadences_;
  const StepLowPass* current_ = &kStepLowPasses[0];
};

// Filters the acceleration for the alternate profile, which counts strokes of the arms instead of steps. The filter has
// no delay, and removes gravity and slow rotations of the arm.
class ArmSwingFilter {
 public:
  void select_filter(const QVRSpectralPeak& candidate);
  float filter(float sample);

 private:
  static constexpr u32 kFilterCount = 4;
  static const QVRIIRCoefficients kHighPassFilter, kLowPassFilters[kFilterCount];
  using LowPass = QVRIIRFilter<4>;

  QVRIIRFilter<2> high_pass_{kHighPassFilter};
  LowPass low_passes_[kFilterCount] = {LowPass(kLowPassFilters[0]), LowPass(kLowPassFilters[1]),
                                       LowPass(kLowPassFilters[2]), LowPass(kLowPassFilters[3])};
  u32 chosen_ = 2;
};
