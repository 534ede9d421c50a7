// Estimates the step length from the wearer's height and the vibration of the arm. An arm that is bent with the thumb
// up, as for carrying something, vibrates less, so that the estimate is too low. It is then averaged with earlier ones.
#pragma once
#include "hub/motion/activity/front_end.h"
#include "hub/motion/steps/profile.h"

// Detects whether the wearer runs.
class QVRStrideContext : public QVRSpectrumConsumer {
 public:
  bool wantsRate(u32 rateHz) const override { return rateHz == 100; }
  void consumeSpectra(const QVRSpectra& spectra) override;

  bool running = false;
  float cadence = 0;  // counted steps a second
};

class StrideLength {
 public:
  // Must be called at the start of each epoch. Corrects the step length from now on if the thumb has pointed up in
  // several epochs with steps. `upward_component_of_thumb_side` is described in activity/front_end.h.
  void update_posture(bool is_stepping, bool had_steps, float upward_component_of_thumb_side);
  void update_estimate(float deviation, bool is_running, float userHeight,
                       float upward_component_of_thumb_side);

  float estimated_length() const { return estimate_; }  // step length of the last epoch, in centimetres
  float posture_corrected_length() const { return posture_corrected_; }

 private:
  static constexpr float kDefaultLength = 70.55f;

  float estimate_ = 0, posture_corrected_ = kDefaultLength;
  s32 vertical_epochs_ = 0, idle_epochs_ = 0;
  bool vertical_carry_ = false;
};
