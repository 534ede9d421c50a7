#pragma once
#include "common/types.h"

namespace GXV {

// Makes underruns of the display trigger the chip's trace. `mask` has a bit for each of the six underrun signals.
void trigger_trace_on_underruns(u32 mask);

}  // namespace GXV
