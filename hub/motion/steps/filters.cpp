#include "hub/motion/steps/filters.h"

#include <algorithm>

void CadenceFilter::select_filter(float frequency) {
  if (frequency <= 0) return;
  cadences_.push(frequency);
  const float mean = cadences_.mean();
  if (std::fabs(current_->edge - mean) < 0.5f) return;
  constexpr float kLimits[] = {2.5f, 3, 3.5f, 4};  // boundaries between the filters in hertz
  current_ = &kStepLowPasses[std::ranges::upper_bound(kLimits, mean) - kLimits];
}

bool CadenceFilter::filter(float sample, float& out) {
  add(sample);
  if (!samples_.is_full()) return false;
  constexpr u32 kTaps = StepLowPass::kTaps;
  float samples[kTaps];
  samples_.values().copy_to(samples);
  out = 0;
  for (u32 k = 0; k < kTaps / 2; ++k) out += current_->taps[k] * (samples[k] + samples[kTaps - 1 - k]);
  return true;
}

constexpr float kHighPassNumerator[] = {0.9278587f, -1.8556885f, 0.9278587f},
                kHighPassDenominator[] = {1, -1.9652044f, 0.9661162f};
constexpr float kLowPassNumerators[][5] = {{0.0304854f, -0.1170105f, 0.1731725f, -0.1170105f, 0.0304854f},
                                           {0.030726f, -0.1120646f, 0.1632751f, -0.1120646f, 0.030726f},
                                           {0.0314537f, -0.1068929f, 0.1527032f, -0.1068929f, 0.0314537f},
                                           {0.032641f, -0.1013909f, 0.1418036f, -0.1013909f, 0.032641f}};
constexpr float kLowPassDenominators[][5] = {{1, -3.8363614f, 5.5386529f, -3.5659027f, 0.863741f},
                                             {1, -3.7422302f, 5.2945747f, -3.354496f, 0.8027849f},
                                             {1, -3.6403677f, 5.0441389f, -3.1480196f, 0.7461812f},
                                             {1, -3.5311337f, 4.7892203f, -2.9471614f, 0.6936337f}};
constinit const QVRIIRCoefficients ArmSwingFilter::kHighPassFilter = {kHighPassNumerator,
                                                                      kHighPassDenominator, 2};
constinit const QVRIIRCoefficients ArmSwingFilter::kLowPassFilters[kFilterCount] = {
    {kLowPassNumerators[0], kLowPassDenominators[0], 4},
    {kLowPassNumerators[1], kLowPassDenominators[1], 4},
    {kLowPassNumerators[2], kLowPassDenominators[2], 4},
    {kLowPassNumerators[3], kLowPassDenominators[3], 4}};

void ArmSwingFilter::select_filter(const QVRSpectralPeak& candidate) {
  const float f = candidate.frequency, q = candidate.quality;
  const bool is_slow = f >= 2.5f || f < 1 || (3.9262f * f - 13.2669f * q + 1.9787f > -1.7346f && q < 0.8f);
  chosen_ = is_slow ? 0 : f < 1.5f ? 1 : f < 2 ? 2 : 3;
}

float ArmSwingFilter::filter(float sample) {
  const float level = high_pass_.filter(sample);
  float out = 0;
  for (u32 i = 0; i < kFilterCount; ++i) {
    const float filtered = low_passes_[i].filter(level);
    if (i == chosen_) out = filtered;
  }
  return out;
}
