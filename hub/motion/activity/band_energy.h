// Measures the energy of movements that legs can produce, and of faster vibrations.
#pragma once
#include "hub/motion/activity/front_end.h"

class QVRBandEnergyMeter : public QVRSpectrumConsumer {
 public:
  explicit QVRBandEnergyMeter(const QVRMotionFrontEnd& front_end) : front_end_(front_end) {}

  bool wantsRate(u32 rateHz) const override { return rateHz == 100; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  struct Energy {
    float low = 0, high = 0;  // `low`: 0.4 to 4.3 Hz; `high`: above 19 Hz
    float ratio = 0;          // `high` divided by `low`
    float pedalling = 0;      // energy around 1.3 Hz, in the newest 64 samples at 25 Hz
  };
  Energy filteredEnergy();  // must be called exactly once an epoch: each sample must pass the filters once

 private:
  static const QVRIIRCoefficients kHighPassFilter, kPedallingFilter;

  const QVRMotionFrontEnd& front_end_;
  QVRIIRFilter3<2> high_pass_{kHighPassFilter}, resonance_{kPedallingFilter};
  float low_ = 0, high_ = 0;
};
