// Finds the part of the panel that a frame has to update, from what the host says has changed in a layer.
#pragma once
#include <optional>

#include "display/surfaces/layer_crossbar.h"

namespace GXV {

// The part of the panel that a frame updates, as it becomes more exact from station to station.
struct ActiveRegion {
  struct Plane {
    Rectangle source{}, destination{};
    u32 step_across = 0, step_down = 0;  // in the source, 20 fraction bits
    bool is_unscaled = false, is_shown = false;
  };

  const SwapRequest& request;
  Rectangle wanted;     // in the source of the selected plane
  Rectangle mapped{};   // on the panel
  Rectangle aligned{};  // with its edges moved out to what the blocks can do
  Rectangle margin{};   // and with what the filters need around it
  bool has_filter_margin = false, is_aligned_to_four = false;
  u32 alignment_shift = 0;
  u32 selected = 0;
  std::array<Plane, LayerCrossbar::kPlanes> planes{};
};

// None: the whole panel. The planes are as the crossbar has them.
std::optional<ActiveRegion> find_active_region(const SwapRequest& request, const LayerCrossbar& crossbar);

// On the panel, once the blocks have said what they need around it. False: a layer has no part in it.
bool map_active_region(ActiveRegion& region);

}  // namespace GXV
