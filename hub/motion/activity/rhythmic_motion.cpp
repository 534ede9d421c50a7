#include "hub/motion/activity/rhythmic_motion.h"

void QVRRhythmicMotionListener::consumeSpectra(const QVRSpectra& spectra) {
  const QVRAxisWindows& axes = *spectra.axes;
  const Stream stream = axes.rateHz == 100 ? k100Hz : axes.rateHz == 50 ? k50Hz : k25Hz;
  FrequencyBand band;
  if (stream == k50Hz) band.lowest = 3.5f;
  bandValue[stream] = axes.is_full() ? bandPeakSum(spectra.sum, axes.rateHz, band) : 0;
  bandTime[stream] = axes.timestamp;
}

float QVRRhythmicMotionListener::bandPeakSum(const Spectrum& s, u32 rateHz, FrequencyBand band) {
  using Finder = QVRSpectralPeakFinder;
  constexpr float kAnyRatio = 127, kSpacing = 0.5f, kFloor = 0.12f, kMinQuality = 0.5f;
  std::array<Finder::Candidate, 40> found;
  const u32 count = Finder::candidatePeaks(found, s, rateHz, band, kAnyRatio, kSpacing);
  float total = 0;
  for (const auto [frequency, value] : std::span(found).first(count)) {
    const u32 bin = static_cast<u32>(frequency / spectral_bin_width(rateHz));
    QVRSpectralPeak peak;
    if (Finder::evaluatePeak(peak, bin, value, s, rateHz, kFloor, kMinQuality)) total += peak.magnitude;
  }
  return total;
}
