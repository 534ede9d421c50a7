// The blender lays the layers over each other and over a background colour, in linear light.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/colour_state.h"

namespace GXV {

class UPBlock_Blend_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  void did_stop() override;
  void require_full_program() override;
  bool is_ready(ActiveRegion& region) override;
  u32 read_status() override;

  void set_default_colour(u32 colour);  // 0x00RRGGBB
  void program_degamma(const SwapRequest& request, const LayerCrossbar& crossbar);

  // Leads the layers' signals into light in the place of sRGB's curve, while it is active.
  void set_curve_object(const DisplayColorState* curve) { curve_ = curve; }
  void mark_curve_changed() { needs_curve_ = true; }  // also that it is active, or no more
  void set_curve_scale(float scale);                  // of the light that it may lead to another one

  bool keep_blending = false;  // even a single layer

 private:
  struct Mixture {
    u32 control = 0;
    std::array<u32, LayerCrossbar::kPlanes> inputs{};
    bool operator==(const Mixture&) const = default;
  };

  bool has_curve() const { return curve_ && curve_->is_active; }
  void program_curve();
  u32 signal_of(u32 component) const;  // of the background's colour

  Mixture mixture_;  // written last
  u32 colour_ = 0;
  const DisplayColorState* curve_ = nullptr;
  float curve_scale_ = 1;
  bool colour_changed_ = false, needs_curve_ = true;
};

}  // namespace GXV
