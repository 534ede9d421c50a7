// Which layer each of the pipe's planes shows in a frame, and what the plane has found out about it. What the swap does not bring
// is as on the glass, and not as in a frame that has been lost.
#pragma once
#include <algorithm>

#include "display/surfaces/displayed_data.h"

namespace GXV {

struct PlaneInput {
  const Layer* layer = nullptr;  // null: nothing
  u32 index = kSwapLayers;       // of the layer
  bool is_new = false;           // it comes with the swap; otherwise it is on the glass already
  bool covers_panel = false, is_passthrough = false, is_rgb = false;
  bool is_unscaled = false;  // its pixels go past the scaler
  bool looks_new = false;    // than in the last frame, not only where its pixels are new
};

struct LayerCrossbar {
  static constexpr u32 kPlanes = 2;

  LayerCrossbar(const SwapRequest& request, const DisplayedData& displayed);
  LayerCrossbar() = default;

  void tell_planes(u8 (&plane_of_layer)[kSwapLayers]) const;  // kPlanes: the layer is not shown
  u32 count() const {
    return static_cast<u32>(std::ranges::count_if(planes, [](const auto& plane) { return plane.layer; }));
  }
  bool is_passthrough() const {
    return std::ranges::any_of(planes, [](const auto& plane) { return plane.is_passthrough; });
  }

  std::array<PlaneInput, kPlanes> planes;
  std::optional<u32> colour;  // behind them; none: the default one
};

}  // namespace GXV
