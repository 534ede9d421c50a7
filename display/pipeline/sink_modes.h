// Of the modes that a display has, those that the pipe can make.
#pragma once
#include "kit/objects/collections.h"

namespace GXV {

Ref<ZLKArray> usable_timings(const ZLKArray& timings, u32 widest, u32 highest);
Ref<ZLKArray> usable_colours(const ZLKArray& colours);

}  // namespace GXV
