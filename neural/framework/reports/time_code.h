// The engine's own time, which is the same for the host.
#pragma once
#include "common/types.h"

u64 IspTimeCodeGet();
u32 IspTimestampFrequency();  // ticks of a microsecond
u32 ClockToMicroSecondConvert(u32 ticks);
