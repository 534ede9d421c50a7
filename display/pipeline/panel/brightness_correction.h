// Multiplies three factors that make the whole picture darker: two are set by the host and one by the pipe.
#pragma once
#include "display/blocks/colour/white_point_matrix.h"

namespace GXV {

class BrightnessCorrectionFactor : PropertyOwner {
 public:
  BrightnessCorrectionFactor(PipeServices& pipe, WPMatrixHandler& white);

  void set_base_factor(u32 base);  // all factors are 16.16 numbers
  void reset();                    // resets the host's factors when the display is switched off
  u32 factor() const { return factor_; }

 private:
  static constexpr u32 kFixedPointOne = 0x1'0000;

  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  void recompute();

  PropMgr& properties_;
  WPMatrixHandler& white_;
  u32 base_ = kFixedPointOne, factor_ = kFixedPointOne;
  Property<RuntimeProperty::brightnessCorrection> first_;
  Property<RuntimeProperty::brightnessCorrectionB> second_;
};

}  // namespace GXV
