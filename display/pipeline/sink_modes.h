// Return those timings and colour formats of a display that the pipe supports. A timing may have at most `widest`
// columns, and at most `widest` * `highest` pixels.
#pragma once
#include "kit/objects/collections.h"

namespace GXV {

Ref<ZLKArray> usable_timings(const ZLKArray& timings, u32 widest, u32 highest);
Ref<ZLKArray> usable_colours(const ZLKArray& colours);

}  // namespace GXV
