#include "gpu/threads/power_state.h"

u32 kpqPowerState = kGpuOff;
u32 kpqIrqPowerView = kReportedOff;
u32 kpqPerformanceState;
