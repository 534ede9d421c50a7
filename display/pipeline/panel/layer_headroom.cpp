#include "display/pipeline/panel/layer_headroom.h"

#include <algorithm>

#include "display/blocks/block_trace.h"
#include "display/colour/transfer_functions.h"

namespace GXV {

void LayerHeadroom::matrix_changed(u32) {
  constexpr float kOne = 0x1p32f;
  constexpr u32 kCoefficients = 3;  // index of the coefficients, which follow the offsets
  gain_ = 1;
  if (!matrix_.is_active()) return;
  const MatrixRecord matrix = matrix_.get();
  for (u32 row = 0; row < 3; ++row) {
    float more = 0, less = 0;
    for (const s64 each : std::span(matrix).subspan(kCoefficients + 3 * row, 3))
      (each > 0 ? more : less) += static_cast<float>(each) / kOne;
    gain_ = std::max({gain_, more, -less});
  }
}

// Returns the signal that a layer sends to the blender for this light. Layers usually use the sRGB transfer function.
float LayerHeadroom::light_to_signal(float light) const {
  if (curves_.is_active)
    if (const double signal = signal_for_light(curves_, light, 1); signal != 0)
      return static_cast<float>(signal);
  return light == 1 ? 1 : static_cast<float>(srgb_encode(light));
}

LayerHeadroom::HeadroomValues LayerHeadroom::compute_headroom_values(const Surface& surface,
                                                                     const Panel& panel) const {
  const float light = gain_ * surface.peak_to_white_ratio();
  return {panel.white_point_gain / light_to_signal(light), panel.nits / gain_};
}

void LayerHeadroom::program_swap(const SwapRequest& request, const Panel& panel) {
  const BlockTrace traced(TracedBlock::headroom, request);
  bool has_changed = false;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!request.has_layer(i)) continue;
    const Surface* const surface = request.layers[i].surface.get();
    const HeadroomValues now = surface ? compute_headroom_values(*surface, panel) : HeadroomValues();
    has_changed |= std::exchange(figures_[i], now) != now && surface;
  }
  if (!has_changed) return;
  for (Listener* const client : clients_) client->on_headroom_changed();
}

}  // namespace GXV
