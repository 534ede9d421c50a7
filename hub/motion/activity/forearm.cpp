#include "hub/motion/activity/forearm.h"

// Band-pass filter from 0.1 to 0.77 Hz at 25 samples a second, which removes gravity and steps.
constexpr float kSlowSwingFilterNumerator[] = {0.077823f, 0, -0.077823f},
                kSlowSwingFilterDenominator[] = {1, -1.839860f, 0.844354f};
constinit const QVRIIRCoefficients ForearmMotion::kSlowSwingFilter = {kSlowSwingFilterNumerator,
                                                                      kSlowSwingFilterDenominator, 2};

void ForearmMotion::consumeSpectra(const QVRSpectra& spectra) {
  if (spectra.axes->rateHz == 100) fast_forearm_band_ = QVR_band_sum(1, 12, spectra.x);
  if (spectra.axes->rateHz != 25) return;
  std::copy_n(spectra.sum.begin(), lowest_.size(), lowest_.begin());
  walking_band_ = QVR_band_sum(21, 41, spectra.sum);
  forearm_band_ = QVR_band_sum(2, 103, spectra.x);
}

void ForearmMotion::fill_result(ActivityResult& result) {
  result.rhythm = estimate_step_frequency();
  result.tilt = front_end_.arm_tilt();
  measure_slow_swings(result);
  result.walking_band = walking_band_;
  result.forearm_band = forearm_band_;
  result.fast_forearm_band = fast_forearm_band_;
  result.has_forearm = 1;
  result.posture = is_wearer_standing(result.rhythm);
}

// Returns the frequency of the steps. An arm that swings once in two steps causes a peak at half the step frequency and
// another one at the step frequency.
float ForearmMotion::estimate_step_frequency() const {
  std::array<QVRSpectralPeak, 6> kept{};
  u32 count = 0;
  for (const QVRSpectralPeak& peak : peaks_.peaks25[kSumSpectrumIndex])
    if (peak.frequency >= 0.3f && peak.frequency <= 3) kept[count++] = peak;
  if (!count) return 0;

  const auto [frequency, magnitude, quality] = kept[0];
  const auto find = [&](float wanted, float tolerance, float least) {
    for (u32 i = 1; i < count; ++i)
      if (std::fabs(kept[i].frequency - wanted) <= tolerance && kept[i].magnitude > least)
        return kept[i].frequency;
    return 0.f;
  };
  const auto half = [&](float least) { return find(frequency / 2, 0.107422f, least); };
  const auto twice = [&](float least) { return find(2 * frequency, 0.214844f, least); };

  if (half(magnitude / 2) != 0) return frequency;
  if (const float found = twice(magnitude / 2); found != 0) return found;
  if (half(magnitude / 8) != 0) return frequency;
  const float bin = std::min(frequency * 5.12f, 10.f);  // number of the bin that contains half the frequency
  const float around = std::max(lowest_[static_cast<u32>(bin)], lowest_[static_cast<u32>(std::ceil(bin))]);
  const float found = around <= magnitude / 4 && frequency <= 1 && magnitude > 1 ? twice(magnitude / 4) : 0;
  return found != 0 ? found : frequency;
}

void ForearmMotion::measure_slow_swings(ActivityResult& result) {
  constexpr float kRate = 25, kMinSeconds = 1.3f;  // `kRate` in samples a second, `kMinSeconds` in seconds
  constexpr u32 kCrossings = 10;
  const auto& x = front_end_.axes25().axes[0];
  float lowest = 0, highest = 0, last = slow_.output(), sum = 0;
  u32 count_crossings = 0, last_crossing = 0, swings = 0;
  for (u32 i = 0; i < x.count(); ++i) {
    const float now = slow_.filter(x.at(i));
    lowest = i ? std::min(lowest, now) : now;
    highest = i ? std::max(highest, now) : now;
    if (last < 0 && now >= 0 && count_crossings < kCrossings) {
      const float seconds = static_cast<float>(i - last_crossing) / kRate;
      if (count_crossings++ && seconds > kMinSeconds) {
        sum += seconds;
        ++swings;
      }
      last_crossing = i;
    }
    last = now;
  }
  result.slow_swing = highest - lowest;
  result.slow_rate = swings ? static_cast<float>(swings) / sum : 0;
}

bool ForearmMotion::is_wearer_standing(float rhythm) const {
  constexpr float kRhythmic = 0.2f, kHanging = -0.598817f, kLevel = 0.238883f;
  const QVRAxisWindows& axes = front_end_.axes100();
  const float tilt = front_end_.arm_tilt();
  if (!(rhythm > kRhythmic) || !(tilt < kLevel)) return false;

  const float count_crossings =
      static_cast<float>(axes.axes[1].count_crossings(axes.axes[1].mean())) / QVRAxisWindows::kSampleCount;
  if (tilt < kHanging) return count_crossings < 0.255859f;
  return count_crossings < 0.150391f && axes.axes[0].meanAbsDeviation(0) >= 0.461537f;
}
