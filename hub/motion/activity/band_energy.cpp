#include "hub/motion/activity/band_energy.h"

constexpr float kHighPassFilterNumerator[] = {0.642589f, -0.915704f, 0.642589f},
                kHighPassFilterDenominator[] = {1, -1.565508f, 0.644497f};
constexpr float kPedallingFilterNumerator[] = {0.142885f, -0.264003f, 0.142885f},
                kPedallingFilterDenominator[] = {1, -1.824173f, 0.926497f};
constinit const QVRIIRCoefficients QVRBandEnergyMeter::kHighPassFilter = {kHighPassFilterNumerator,
                                                                          kHighPassFilterDenominator, 2};
constinit const QVRIIRCoefficients QVRBandEnergyMeter::kPedallingFilter = {kPedallingFilterNumerator,
                                                                           kPedallingFilterDenominator, 2};

void QVRBandEnergyMeter::consumeSpectra(const QVRSpectra& spectra) {
  if (spectra.axes->rateHz != 100) return;
  low_ = QVR_band_energy3(1, 11, spectra.x, spectra.y, spectra.z);
  high_ = QVR_band_energy3(49, 127, spectra.x, spectra.y, spectra.z);
}

QVRBandEnergyMeter::Energy QVRBandEnergyMeter::filteredEnergy() {
  constexpr u32 kNew = 64;
  const QVRAxisWindows& axes = front_end_.axes25();
  float pedalling = 0;
  for (u32 i = axes.count() - std::min(axes.count(), kNew); i < axes.count(); ++i) {
    const Vector3 out = resonance_.filter(high_pass_.filter(axes.sample(i)));
    pedalling += dot(out, out);
  }
  return {low_, high_, low_ > 0 ? high_ / low_ : 0, pedalling};
}
