// Determines whether a layer can bypass the scaler because its size does not change.
#pragma once
#include <span>

#include "common/fields.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace GXV {

union ScaleOptimizer {
  u32 word = 0;
  Bit32<0> is_unscaled;
  // Same meaning as `is_unscaled`; used if the host has forbidden `is_unscaled` but not this bit.
  Bit32<1> is_unscaled_2;
  Bit32<2> is_height_unscaled;
  Bit32<3> are_planes_unscaled;
};

// Returns the optimizations that are possible for a layer. `regions` contains the updated part of the panel; if it is
// empty, the whole panel is updated. `forbidden` is a mask of the optimizations that must not be used.
ScaleOptimizer can_optimize_scaling(const HostSurface& surface, const Rectangle& source,
                                    const Rectangle& destination, std::span<const Rectangle> regions,
                                    u32 forbidden = 0);

}  // namespace GXV
