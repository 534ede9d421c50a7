// Determines which part of the panel a frame must update. The host specifies the changed region of a layer.
#pragma once
#include <optional>

#include "display/surfaces/layer_crossbar.h"

namespace GXV {

// The part of the panel that a frame updates. It is refined in several steps.
struct ActiveRegion {
  struct Plane {
    Rectangle source{}, destination{};
    // Number of source pixels for each displayed pixel, with 20 fractional bits.
    u32 step_across = 0, step_down = 0;
    bool is_unscaled = false, is_shown = false;
  };

  const SwapRequest& request;
  Rectangle requested;  // changed region in the source of the changed layer
  Rectangle mapped{};   // changed region on the panel
  Rectangle aligned{};  // the changed region, extended to the alignment that the pipe's blocks need
  Rectangle margin{};   // the changed region, extended by the margin that the filters need
  bool has_filter_margin = false, is_aligned_to_four = false;
  u32 alignment_shift = 0;
  u32 selected = 0;
  std::array<Plane, LayerCrossbar::kPlaneCount> planes{};
};

// Begins the calculation for a frame. Returns nothing if the whole panel must be updated.
std::optional<ActiveRegion> find_active_region(const SwapRequest& request, const LayerCrossbar& crossbar);

// Converts the changed region to panel coordinates, after the blocks have reported their alignment and margins. Returns
// false if a layer is outside of the region.
bool map_active_region_to_panel(ActiveRegion& region);

}  // namespace GXV
