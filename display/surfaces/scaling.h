// How much work scaling a layer is: none at all, if the panel gets its pixels as they are.
#pragma once
#include <span>

#include "common/fields.h"
#include "display/protocol/surface.h"
#include "display/protocol/swap.h"

namespace GXV {

union ScaleOptimizer {
  u32 word = 0;
  Bit32<0> is_unscaled;
  Bit32<1> is_unscaled_too;  // while the first one is forbidden
  Bit32<2> keeps_rows;
  Bit32<3> keeps_planes;
};

// At most one region says which part of the panel is updated. What is forbidden is not used.
ScaleOptimizer can_optimize_scaling(const HostSurface& surface, const Rectangle& source,
                                    const Rectangle& destination, std::span<const Rectangle> regions,
                                    u32 forbidden = 0);

}  // namespace GXV
