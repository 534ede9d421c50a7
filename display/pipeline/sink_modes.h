// Returns the timings of a display that the pipe supports. `widest` and `highest` limit the size in pixels.
#pragma once
#include "kit/objects/collections.h"

namespace GXV {

Ref<ZLKArray> usable_timings(const ZLKArray& timings, u32 widest, u32 highest);
Ref<ZLKArray> usable_colours(const ZLKArray& colours);

}  // namespace GXV
