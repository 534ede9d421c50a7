// Selects the spectral peaks that may come from steps.
#pragma once
#include "hub/motion/maths/peak_finder.h"

namespace steps {
// Tolerances for comparing frequencies, in Hz: about one and two bins of the spectra from the samples at 50 Hz.
constexpr float kNarrowFrequencyTolerance = 0.1984127f, kWideFrequencyTolerance = 0.3968254f;

inline bool near(float a, float b, float tolerance) { return std::fabs(a - b) <= tolerance; }
inline bool sameFrequency(float a, float b) { return near(a, b, kWideFrequencyTolerance); }
inline bool isHalf(float a, float b, float tolerance) { return near(a, b / 2, tolerance); }
inline bool harmonicallyRelated(float a, float b) {
  return sameFrequency(a, b) || sameFrequency(2 * a, b) || sameFrequency(a, 2 * b);
}

enum class PeakOrder { kAscendingFrequency, kDescendingFrequency, kAscendingMagnitude, kDescendingMagnitude };
SpectralPeaks filterPeaks(const SpectralPeaks& list, PeakOrder order, float min_magnitude, float min_quality);

// Selects one of the list's first two peaks. Peaks with a low quality are ignored. Returns the first one whose
// magnitude is sufficient compared with `reference`; if there is none, returns the last one that was not ignored.
QVRSpectralPeak strongPeak(const SpectralPeaks& list, float reference);
// Returns the peak in the list at twice the given frequency.
QVRSpectralPeak doublePeak(const SpectralPeaks& list, float frequency);
}  // namespace steps

struct QVRPeakSummary {
  QVRSpectralPeak strong, twice;
  // Strength of the steps, from the amplitudes of the clear peaks; it rises immediately and falls slowly.
  float level = 0;

  struct Limits {
    float highest, min_quality;
    bool is_alternate;
  };
  void summarize(const SpectralPeaks& list, const Limits& limits);
};
