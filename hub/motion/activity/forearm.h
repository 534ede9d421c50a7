// Measures the rhythm of the forearm, and detects whether it hangs or swings like the forearm of a standing person.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/maths/peak_finder.h"

class ForearmMotion : public QVRSpectrumConsumer {
 public:
  ForearmMotion(const QVRMotionFrontEnd& front_end, const QVRSpectralPeakFinder& peaks)
      : front_end_(front_end), peaks_(peaks) {}

  bool wantsRate(u32 rateHz) const override { return rateHz == 25; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  void fill_result(ActivityResult& result);  // must be called once an epoch

 private:
  float estimate_step_frequency() const;
  void measure_slow_swings(ActivityResult& result);
  bool is_wearer_standing(float rhythm) const;

  static const QVRIIRCoefficients kSlowSwingFilter;

  const QVRMotionFrontEnd& front_end_;
  const QVRSpectralPeakFinder& peaks_;
  QVRIIRFilter<2> slow_{kSlowSwingFilter};
  // Lowest bins of the sum of the three axes' spectra, from the samples at 25 Hz.
  std::array<float, 11> lowest_{};
  float walking_band_ = 0, forearm_band_ = 0, fast_forearm_band_ = 0;
};
