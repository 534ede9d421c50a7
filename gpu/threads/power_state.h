// The GPU's power state, for all threads.
#pragma once
#include "common/types.h"

// A mask. kOffRequested and kSleepRequested mean that the data masters still have to stop before the GPU is switched
// off.
enum GpuPowerState : u32 {
  kGpuOn = 0x02,
  kGpuOff = 0x04,
  kOffForPartOfPeriod = 0x08,  // off for a part of the control period
  kOffForSleep = 0x10,
  kOffRequested = 0x20,
  kSleepRequested = 0x40,
  kGpuPowerChanging = kOffForPartOfPeriod | kOffForSleep | kOffRequested | kSleepRequested,
};
extern u32 kpqPowerState;  // written by the background thread

// The power state as the interrupt thread has received it in events. A mask.
enum ReportedPowerState : u32 { kReportedOn = 2, kReportedOff = 4, kReportedPoweringDown = 8 };
extern u32 kpqIrqPowerView;

extern u32 kpqPerformanceState;  // the current performance state. 0: the GPU is off, or is being switched off
