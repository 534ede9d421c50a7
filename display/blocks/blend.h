// The blender lays the layers over each other and over a background colour, in linear light.
#pragma once
#include "display/blocks/block.h"

namespace GXV {

class UPBlock_Blend_v1 final : public UPBlock {
 public:
  static constexpr u32 kInputs = 2;  // layer pipes

  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  void did_stop() override;
  void will_power_off() override { needs_curve_ = true; }
  bool is_ready(ActiveRegion& region) override;
  u32 read_status() override;

  void set_default_colour(u32 colour);  // 0x00RRGGBB
  void program_degamma(const SwapRequest& request, const std::array<const Layer*, kInputs>& inputs,
                       bool is_passthrough);

 private:
  u32 colour_ = 0;
  bool colour_changed_ = false, needs_curve_ = true;
};

}  // namespace GXV
