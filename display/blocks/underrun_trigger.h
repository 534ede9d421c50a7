#pragma once
#include "common/types.h"

namespace GXV {

void trigger_on_underruns(
    u32 mask);  // has the chip's trace told of the display's underruns, by their sources

}  // namespace GXV
