#include "display/surfaces/layer_crossbar.h"

#include <bit>

#include "display/library/log.h"

namespace GXV {

LayerCrossbar::LayerCrossbar(const SwapRequest& request, const DisplayedData& displayed)
    : colour(request.has_background_colour() ? +request.swap.colour : displayed.colour()) {
  const auto input = [&](u32 index) {
    const bool is_new = request.has_layer(index);
    return PlaneInput{
        .layer = is_new ? &request.layers[index] : &displayed.layer(index), .index = index, .is_new = is_new};
  };
  // Bit masks of the visible layers. shown[1]: the layers that the swap contains. shown[0]: the layers that it leaves
  // unchanged.
  u32 shown[2] = {};
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    const PlaneInput each = input(i);
    const Layer::Kind kind = each.layer->kind();
    if (kind == Layer::kPassthrough) {
      planes[0] = each;
      return;
    }
    if (kind != Layer::kEmpty) shown[each.is_new] |= 1 << i;
  }
  if (std::popcount(shown[true]) > static_cast<int>(kPlaneCount))
    log_error("%s: more than %d active layers!\n", "layer_crossbar", kPlaneCount);
  // If there are not enough planes for all layers, the layers of the swap have priority over those that it leaves
  // unchanged. The chosen layers are assigned to the planes in their stacking order, from top to bottom.
  u32 active = 0, mask = 0;
  for (u32 rest : {shown[true], shown[false]})
    while (rest && active < kPlaneCount) {
      const u32 lowest = rest & -rest;
      mask |= lowest;
      rest &= ~lowest;
      ++active;
    }
  u32 used = 0;
  for (const u32 index : {2, 0, 1})
    if (mask >> index & 1) planes[used++] = input(index);
}

void LayerCrossbar::get_planes(u8 (&plane_of_layer)[kSwapLayerCount]) const {
  std::ranges::fill(plane_of_layer, u8{kPlaneCount});
  for (u32 i = 0; i < kPlaneCount; ++i)
    if (planes[i].layer) plane_of_layer[planes[i].index] = static_cast<u8>(i);
}

}  // namespace GXV
