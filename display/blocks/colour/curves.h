// How a block encodes light for the panel: with sRGB, unless somebody provides another curve or wants more contrast.
#pragma once
#include "display/colour/gamma_scale.h"
#include "display/colour/transfer_functions.h"

namespace GXV {

class CurveClient {
 public:
  virtual void gamma_source_changed() = 0;
  virtual void flush_gamma() = 0;  // to the hardware, if it has changed

  void set_curve_provider(const GammaScaleState* provider) { provider_ = provider; }
  void set_contrast_clip(float clip) {
    contrast_clip_ = clip;
    gamma_source_changed();
  }

 protected:
  ~CurveClient() = default;

  TransferCurve encoding() const {
    if (provider_) return scaled_gamma(*provider_);
    return contrast_clip_ != 0 ? with_contrast(srgb_encode, contrast_clip_) : TransferCurve(srgb_encode);
  }
  bool has_provider() const { return provider_; }
  bool encodes_by_itself() const { return !provider_ || !provider_->name || !*provider_->name; }

 private:
  const GammaScaleState* provider_ = nullptr;
  float contrast_clip_ = 0;
};

}  // namespace GXV
