#include "display/pipeline/surfaces/layer_crossbar.h"

#include "display/library/log.h"

namespace GXV {

LayerCrossbar::LayerCrossbar(const SwapRequest& request, const DisplayedData& displayed) {
  const auto input = [&](u32 index) {
    const bool is_new = request.has(index);
    return PlaneInput{
        .layer = is_new ? &request.layers[index] : &displayed.layer(index), .index = index, .is_new = is_new};
  };
  for (u32 i = 0; i < kSwapLayers; ++i)
    if (const PlaneInput whole = input(i); whole.layer->kind() == Layer::kPassthrough) {
      planes[0] = whole;
      return;
    }
  // The swap's own layers go first, and each takes a plane by its importance, from the top of the picture.
  u32 active = 0, mask = 0;
  for (const bool is_new : {true, false})
    for (u32 i = 0; i < kSwapLayers; ++i) {
      if (request.has(i) != is_new || !input(i).layer->is_shown()) continue;
      if (active == kPlanes) {
        if (is_new) log_error("%s: more than %d active layers!\n", "layer_crossbar", kPlanes);
        break;
      }
      ++active;
      mask |= 1 << i;
    }
  u32 used = 0;
  for (const u32 index : {2, 0, 1})
    if (mask >> index & 1) planes[used++] = input(index);
}

void LayerCrossbar::tell_planes(u8 (&plane_of_layer)[kSwapLayers]) const {
  std::ranges::fill(plane_of_layer, u8{kPlanes});
  for (u32 i = 0; i < kPlanes; ++i)
    if (planes[i].layer) plane_of_layer[planes[i].index] = static_cast<u8>(i);
}

}  // namespace GXV
