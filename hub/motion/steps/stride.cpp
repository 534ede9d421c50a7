#include "hub/motion/steps/stride.h"

void QVRStrideContext::consumeSpectra(const QVRSpectra& spectra) {
  if (spectra.axes->rateHz != 100) return;
  running = QVR_band_sum(1, kSpectrumBinCount - 1, spectra.sum) / 64 > 1.9f || cadence > 2.35f;
}

void StrideLength::update_posture(bool is_stepping, bool had_steps, float upward_component_of_thumb_side) {
  constexpr s32 kCertain = 4, kForgotten = 5;
  if (is_stepping) {
    if (!had_steps) return;
    if (upward_component_of_thumb_side > 0.6f && vertical_epochs_++ >= kCertain) vertical_carry_ = true;
    idle_epochs_ = 0;
  } else if (++idle_epochs_ >= kForgotten) {
    vertical_carry_ = false;
    vertical_epochs_ = 0;
    posture_corrected_ = kDefaultLength;
  }
}

void StrideLength::update_estimate(float deviation, bool is_running, float userHeight,
                                   float upward_component_of_thumb_side) {
  constexpr float kMax = 244;
  // The stride is `share` times the wearer's height, plus `shaking`, which depends on the vibration of the arm.
  float share = 0.415f, shaking;
  if (is_running) {
    share = 0.585f;
    shaking = -0.417332f + 0.489533f * deviation;
  } else if (deviation > 0.310948f) {
    shaking = 0.164456f * deviation + 0.112284f;
  } else {
    shaking =
        -11.2303f * deviation - 2.0769f + 9.50381f * std::sqrt(deviation) + 4.47602f * deviation * deviation;
  }
  estimate_ = std::clamp(100 * (share * userHeight / 100 + shaking) + 0.5f, 0.f, kMax);

  float kept = 0;
  if (vertical_carry_ && estimate_ < posture_corrected_ && upward_component_of_thumb_side > 0.1f)
    kept = upward_component_of_thumb_side >= 0.6f
               ? 0.6f
               : std::min(1.65f - 1.75f * upward_component_of_thumb_side, 0.95f);
  posture_corrected_ = kept * posture_corrected_ + (1 - kept) * estimate_;
}
