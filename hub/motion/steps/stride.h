// How long the steps are: from the wearer's height and how much the arm shakes, averaged while it hangs still.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/steps/profile.h"

// Whether somebody runs.
class QVRStrideContext : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32 rateHz) const override { return rateHz == 100; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  bool running = false;
  float cadence = 0;  // steps per second, as they were counted
  Vector3 mean;       // of the acceleration meanwhile
};

class StrideLength {
 public:
  // At the start of each epoch: whether the arm hangs down for long enough.
  void orient(bool is_stepping, bool had_steps, float vertical);
  void estimate(float deviation, bool is_running, float userHeight, float vertical);

  float estimate() const { return estimate_; }  // of the last epoch, in centimetres
  float adapted() const { return adapted_; }

 private:
  static constexpr float kUsual = 70.55f;

  float estimate_ = 0, adapted_ = kUsual;
  s32 vertical_epochs_ = 0, idle_epochs_ = 0;
  bool vertical_carry_ = false;
};
