#pragma once
#include "common/types.h"

namespace GXV {

void trigger_on_underruns(
    u32 mask);  // sends underruns of the display to the chip's trace; one bit for each source

}  // namespace GXV
