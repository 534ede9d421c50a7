// The blender lays the layers over each other and over a background colour, in linear light.
#pragma once
#include "display/block_base/block.h"

namespace GXV {

class UPBlock_Blend_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  void did_stop() override;
  void will_power_off() override;
  bool is_ready(ActiveRegion& region) override;
  u32 read_status() override;

  void set_default_colour(u32 colour);  // 0x00RRGGBB
  void program_degamma(const SwapRequest& request, const LayerCrossbar& crossbar);

  bool keep_blending = false;  // even a single layer

 private:
  struct Mixture {
    u32 control = 0;
    std::array<u32, LayerCrossbar::kPlanes> inputs{};
    bool operator==(const Mixture&) const = default;
  };

  Mixture mixture_;  // written last
  u32 colour_ = 0;
  bool colour_changed_ = false, needs_curve_ = true;
};

}  // namespace GXV
