// How much a movement shakes, below and above what legs can do.
#pragma once
#include "hub/motion/activity/front_end.h"

class QVRBandEnergyMeter : public QVRSpectrumConsumer {
 public:
  explicit QVRBandEnergyMeter(const QVRMotionFrontEnd& front_end) : front_end_(front_end) {}

  bool wantsRate(u32 rateHz) const override { return rateHz == 100; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  struct Energy {
    float low = 0, high = 0;  // 0.4 to 4.3 Hz, and from 19 Hz on
    float ratio = 0;          // of both
    float pedalling = 0;      // around 1.3 Hz, of the newest 64 samples at 25 Hz
  };
  Energy filteredEnergy();  // once an epoch: each sample passes the filters once

 private:
  static const QVRIIRCoefficients kHighPass, kResonance;

  const QVRMotionFrontEnd& front_end_;
  QVRIIRFilter3<2> high_pass_{kHighPass}, resonance_{kResonance};
  float low_ = 0, high_ = 0;
};
