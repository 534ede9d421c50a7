// The GPU's power state as all threads see it.
#pragma once
#include "common/types.h"

// Bits. The last two say why the data masters have to stop first.
enum GpuPowerState : u32 {
  kGpuOn = 0x02,
  kGpuOff = 0x04,
  kOffForAPart = 0x08,  // of the control period
  kOffToSleep = 0x10,
  kOffWanted = 0x20,
  kSleepWanted = 0x40,
  kGpuChanges = kOffForAPart | kOffToSleep | kOffWanted | kSleepWanted,
};
extern u32 kpqPowerState;  // written by the background thread

// The same for the interrupt thread, which learns it by events. Bits.
enum GpuPowerView : u32 { kViewOn = 2, kViewOff = 4, kViewGoesOff = 8 };
extern u32 kpqIrqPowerView;
