// Measures how rhythmic the movement is, as the sum of the heights of all clear peaks in the spectra. This is used, for
// example, to detect that the wearer continues walking after an impact.
#pragma once
#include "hub/motion/maths/peak_finder.h"

class QVRRhythmicMotionListener : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32 rateHz) const override { return rateHz == 25; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  enum Stream { k100Hz, k50Hz, k25Hz, kStreamCount };
  float bandValue[kStreamCount]{};
  u64 bandTime[kStreamCount]{};  // in microseconds

  static float bandPeakSum(const Spectrum& s, u32 rateHz, FrequencyBand band);
};
