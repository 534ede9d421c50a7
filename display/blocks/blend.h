// The blender combines the layers with each other and with a background colour, in linear light.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/colour_state.h"

namespace GXV {

class UPBlock_Blend_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void did_stop() override;
  void mark_all_registers_dirty() override;
  bool is_ready(ActiveRegion& region) override;
  u32 read_status() override;

  void set_default_colour(u32 colour);  // the background colour as 0x00RRGGBB
  void program_degamma(const SwapRequest& request, const LayerCrossbar& crossbar);

  // Sets the curve that converts the layers' signals to light. While it is not active, sRGB is used.
  void set_curve_object(const DisplayColorState* curve) { curve_ = curve; }
  // Called when the curve has changed, or was activated or deactivated.
  void mark_curve_changed() { needs_curve_ = true; }
  // Sets the scale of the power function in the curve (`DisplayColorState::destination`), which converts the light x to
  // scale * (x / scale) ^ exponent.
  void set_curve_scale(float scale);

  bool keep_blending = false;  // blends even a single layer

 private:
  struct BlendSettings {
    u32 control = 0;
    std::array<u32, LayerCrossbar::kPlaneCount> inputs{};
    bool operator==(const BlendSettings&) const = default;
  };

  bool has_transfer_curve() const { return curve_ && curve_->is_active; }
  void program_curve();
  u32 encode_background_component(u32 component) const;  // signal of one component of the background colour

  BlendSettings mixture_;  // the last mixture that was written
  u32 colour_ = 0;
  const DisplayColorState* curve_ = nullptr;
  float curve_scale_ = 1;
  bool colour_changed_ = false, needs_curve_ = true;
};

}  // namespace GXV
