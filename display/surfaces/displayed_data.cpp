#include "display/surfaces/displayed_data.h"

#include <algorithm>
#include <cstring>

namespace GXV {
namespace {
constexpr u32 kTopLayerIndex = 2;

bool has_layer_changed(const Layer& requested, const Layer& shown) {
  if (requested.surface.get() != shown.surface.get()) return true;
  return requested.surface &&
         (requested.source != shown.source || requested.rotation != shown.rotation ||
          requested.option != shown.option || requested.destination != shown.destination ||
          requested.address != shown.address);
}
}  // namespace

bool DisplayedData::swap_changes_display(const SwapRequest& request) const {
  const GXVSwap& swap = request.swap;
  if (request.has_background_colour() && swap.colour != colour_) return true;
  if (swap.is_change || std::ranges::any_of(swap.change_markers, [](u8 marker) { return marker != 0; }))
    return true;
  if (swap.intent != kHostFrame) return true;
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (request.has_layer(i) && has_layer_changed(request.layers[i], layers_[i])) return true;
  return request.has_layer(kTopLayerIndex) && request.layers[kTopLayerIndex].surface &&
         std::memcmp(swap.edges, layers_[kTopLayerIndex].edges.data(), 4 * sizeof(u16)) != 0;
}

bool DisplayedData::is_base_of_request(const SwapRequest& request) const {
  for (u32 i = 0; i < kSwapLayerCount; ++i)
    if (request.has_layer(i) && (!request.base_swaps[i] || request.base_swaps[i] != swap_ids_[i]))
      return false;
  return !request.has_background_colour() || request.swap.colour == colour_;
}

void DisplayedData::apply_swap(SwapRequest& request) {
  const GXVSwap& swap = request.swap;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!request.has_layer(i)) continue;
    const bool has_surface = static_cast<bool>(request.layers[i].surface);
    layers_[i] = has_surface ? std::move(request.layers[i]) : Layer{};
    swap_ids_[i] = swap.swap_id;
  }
  if (request.has_background_colour()) colour_ = swap.colour;
}

}  // namespace GXV
