#include "display/pipeline/panel/brightness_correction.h"

namespace GXV {

BrightnessCorrectionFactor::BrightnessCorrectionFactor(PipeServices& pipe, WPMatrixHandler& white)
    : properties_(pipe.properties),
      white_(white),
      first_(pipe.properties, *this, kFixedPointOne),
      second_(pipe.properties, *this, kFixedPointOne) {
  white.set_scale(&factor_);
}

// Limits the host's factors to 1.0, because they must not make the picture brighter.
GXVStatus BrightnessCorrectionFactor::on_property_changed(RuntimeProperty, bool) {
  if (first_ > kFixedPointOne) first_.reset(kFixedPointOne);
  if (second_ > kFixedPointOne) second_.reset(kFixedPointOne);
  recompute();
  return GXV_OK;
}

void BrightnessCorrectionFactor::set_base_factor(u32 base) {
  base_ = base;
  recompute();
}

void BrightnessCorrectionFactor::reset() {
  for (const auto id : {RuntimeProperty::brightnessCorrection, RuntimeProperty::brightnessCorrectionB})
    static_cast<void>(properties_.set(id, kFixedPointOne));
}

void BrightnessCorrectionFactor::recompute() {
  const u32 factor = static_cast<u32>((u64{first_} * second_ >> 16) * base_ >> 16);
  if (std::exchange(factor_, factor) != factor) white_.scale_changed();
}

}  // namespace GXV
