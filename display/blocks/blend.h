// The blender lays the layers over each other and over a background colour.
#pragma once
#include "display/blocks/block.h"

namespace GXV {

class UPBlock_Blend_v1 final : public UPBlock {
 public:
  static constexpr u32 kInputs = 2;  // layer pipes

  using UPBlock::UPBlock;

  bool did_power_on() override;
  void set_default_colour(u32 colour);  // 0x00RRGGBB
  void program_inputs(const SwapRequest& request, const std::array<const Layer*, kInputs>& inputs);

 private:
  u32 colour_ = 0;
  bool colour_changed_ = false;
};

}  // namespace GXV
