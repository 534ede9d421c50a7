// How a block encodes light for the panel: with sRGB, unless somebody provides another curve or wants more contrast.
#pragma once
#include "display/colour/transfer_curve.h"
#include "display/colour/transfer_functions.h"

namespace GXV {

// Who gives a block its curve tells it of each change, and if he has a name, also when the hardware is to get it.
struct CurveProvider {
  const char* name;
  TransferCurve curve;

  bool decides_when() const { return name && *name; }
};

class CurveClient {
 public:
  virtual void gamma_source_changed() = 0;
  virtual void flush_gamma() = 0;  // to the hardware, if it has changed

  void set_curve_provider(const CurveProvider* provider) { provider_ = provider; }
  void set_contrast_clip(float clip) {
    contrast_clip_ = clip;
    gamma_source_changed();
  }

 protected:
  ~CurveClient() = default;

  TransferCurve encoding() const {
    if (provider_) return provider_->curve;
    return contrast_clip_ != 0 ? with_contrast(srgb_encode, contrast_clip_) : TransferCurve(srgb_encode);
  }
  bool encodes_by_itself() const { return !provider_ || !provider_->decides_when(); }

 private:
  const CurveProvider* provider_ = nullptr;
  float contrast_clip_ = 0;
};

}  // namespace GXV
