// Finds the part of the panel that a frame has to update, from what the host says has changed in a layer.
#pragma once
#include <optional>

#include "display/blocks/block.h"

namespace GXV {

// None: the whole panel. The planes are as the crossbar has them.
std::optional<ActiveRegion> find_active_region(const SwapRequest& request, const LayerCrossbar& crossbar);

// On the panel, once the blocks have said what they need around it. False: a layer has no part in it.
bool map_active_region(ActiveRegion& region);

}  // namespace GXV
