// Which curve the signals of the picture follow. Mostly it is sRGB's. If all layers come as signals of the perceptual quantizer,
// the blocks make light of those, and later of the usual ones again. Where both are mixed, all count as sRGB.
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

  void did_boot();                                  // the blocks follow it from now on
  void program_swap(const LayerCrossbar& picture);  // before the blocks
  const DisplayColorState& state() const { return state_; }

 private:
  void make_light(u32 white);

  const PipeServices& pipe_;
  const Blocks blocks_;
  DisplayColorState state_;
  std::vector<float> light_;  // of each signal, as a part of the panel's white
  u32 white_ = 0;             // nits in 16.16
};

}  // namespace GXV
