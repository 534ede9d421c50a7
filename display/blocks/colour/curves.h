// Interface of the blocks that encode light for the panel. By default they use sRGB. A provider can set another curve
// or a higher contrast, and the picture may have its own curves.
#pragma once
#include "display/colour/colour_state.h"
#include "display/colour/gamma_scale.h"
#include "display/colour/transfer_functions.h"

namespace GXV {

class TransferCurveClient {
 public:
  virtual void gamma_source_changed() = 0;
  virtual void flush_gamma() = 0;  // writes the curve to the hardware if it has changed

  void set_curve_provider(const GammaScaleState* provider) { provider_ = provider; }
  // Sets the description of the picture's colours (colour_state.h), which is used while `state->is_active`.
  void set_reference(DisplayColorState* state) { reference_ = state; }
  // Called when the picture's colours have changed, or were activated or deactivated. The next frame applies the
  // change.
  virtual void reference_changed() = 0;
  void set_contrast_clip(float clip) {
    contrast_clip_ = clip;
    if (reference_) reference_->contrast = clip;
    gamma_source_changed();
  }

 protected:
  ~TransferCurveClient() = default;

  TransferCurve encoding() const {
    if (has_active_colour_state())
      if (TransferCurve curve = output_curve(*reference_, 1)) return curve;
    if (provider_) return scaled_gamma(*provider_);
    return contrast_clip_ != 0 ? add_contrast(srgb_encode, contrast_clip_) : TransferCurve(srgb_encode);
  }
  bool has_active_colour_state() const { return reference_ && reference_->is_active; }
  bool is_colour_manager_last_stage() const {
    return reference_ && reference_->is_colour_manager_last_stage();
  }
  bool has_provider() const { return provider_; }
  bool has_own_encoding() const {
    return has_active_colour_state() || !provider_ || !provider_->name || !*provider_->name;
  }

 private:
  DisplayColorState* reference_ = nullptr;
  const GammaScaleState* provider_ = nullptr;
  float contrast_clip_ = 0;
};

}  // namespace GXV
