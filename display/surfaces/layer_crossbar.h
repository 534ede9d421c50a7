// Assigns the visible layers of a frame to the planes of the pipe, and stores properties of each plane's input. Layers
// that the swap does not change stay as they were last displayed, even if a frame in between was lost.
#pragma once
#include <algorithm>

#include "display/surfaces/displayed_data.h"

namespace GXV {

struct PlaneInput {
  const Layer* layer = nullptr;  // null: the plane is not used
  u32 index = kSwapLayerCount;   // index of the layer
  bool is_new = false;           // whether the layer is part of the swap; otherwise it is already displayed
  bool covers_panel = false, is_passthrough = false, is_rgb = false;
  bool is_unscaled = false;  // the pixels bypass the scaler
  // Whether anything except the address of the pixels has changed since the last frame.
  bool has_new_layout = false;
};

struct LayerCrossbar {
  static constexpr u32 kPlaneCount = 2;

  LayerCrossbar(const SwapRequest& request, const DisplayedData& displayed);
  LayerCrossbar() = default;

  // Stores the plane of each layer, or kPlaneCount if the layer is not visible.
  void get_planes(u8 (&plane_of_layer)[kSwapLayerCount]) const;
  u32 count() const {
    return static_cast<u32>(std::ranges::count_if(planes, [](const auto& plane) { return plane.layer; }));
  }
  bool is_passthrough() const {
    return std::ranges::any_of(planes, [](const auto& plane) { return plane.is_passthrough; });
  }

  std::array<PlaneInput, kPlaneCount> planes;
  std::optional<u32> colour;  // background colour behind the layers; empty: the default colour
};

}  // namespace GXV
