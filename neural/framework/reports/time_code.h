// The engine's clock, which the host can read as well.
#pragma once
#include "common/types.h"

u64 IspTimeCodeGet();
u32 IspTimestampFrequency();  // ticks per microsecond
u32 ClockToMicroSecondConvert(u32 ticks);
