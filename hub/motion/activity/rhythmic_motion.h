// Whether movement is rhythmic, as when somebody goes on after an impact: how high the clear peaks are, together.
#pragma once
#include "hub/motion/maths/peak_finder.h"

class QVRRhythmicMotionListener : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32 rateHz) const override { return rateHz == 25; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  enum Stream { k100Hz, k50Hz, k25Hz, kStreams };
  float bandValue[kStreams]{};
  u64 bandTime[kStreams]{};  // microseconds

  static float bandPeakSum(const Spectrum& s, u32 rateHz, FrequencyBand band);
};
