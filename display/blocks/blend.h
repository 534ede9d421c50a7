// The blender lays the layers over each other and over a background colour, in linear light.
#pragma once
#include "display/blocks/block.h"
#include "display/colour/colour_state.h"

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

  // Leads the layers' colours into linear light in the place of sRGB's curve, while it is active.
  void set_curve_object(const DisplayColorState* curve);
  void mark_curve_changed() { curve_changed_ = true; }
  void set_curve_scale(float scale);

  bool keep_blending = false;  // even a single layer

 private:
  struct Mixture {
    u32 control = 0;
    std::array<u32, LayerCrossbar::kPlanes> inputs{};
    bool operator==(const Mixture&) const = default;
  };

  bool has_curve() const { return curve_ && curve_->is_active; }
  bool program_curve();  // whether another one than sRGB's has changed

  Mixture mixture_;  // written last
  u32 colour_ = 0;
  const DisplayColorState* curve_ = nullptr;
  float curve_scale_ = 1;
  bool colour_changed_ = false, needs_curve_ = true, curve_changed_ = false;
};

}  // namespace GXV
