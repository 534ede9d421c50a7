// Selects the transfer function of the picture: PQ if all layers contain PQ signals, otherwise sRGB for all layers. The
// blocks convert PQ signals to linear light and later to sRGB signals.
#pragma once
#include "display/block_base/block.h"
#include "display/colour/colour_state.h"

namespace GXV {

class UPBlock_Blend_v1;
class UPBlock_ColorManager;
class UPBlock_PRC_v2;
class WPMatrixHandler;

class PictureCurves {
 public:
  struct Blocks {
    UPBlock_Blend_v1& blender;
    UPBlock_ColorManager& colour_manager;
    UPBlock_PRC_v2& prc;
    WPMatrixHandler& white_point;
  };

  PictureCurves(const PipeServices& pipe, const Blocks& blocks) : pipe_(pipe), blocks_(blocks) {}

  void did_boot();  // from this call on, the blocks use the selected transfer function
  void program_swap(const LayerCrossbar& picture);  // called before the blocks are programmed
  const DisplayColorState& state() const { return state_; }

 private:
  void build_pq_light_table(u32 white);

  const PipeServices& pipe_;
  const Blocks blocks_;
  DisplayColorState state_;
  std::vector<float> light_;  // maps PQ signal values to light; 1 is the panel's white
  u32 white_ = 0;             // brightness of the panel's white, in nits as a 16.16 number
};

}  // namespace GXV
