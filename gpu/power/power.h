// Whether the GPU is on.
#pragma once
#include "common/types.h"

enum GpuPowerState : u32 { kGpuOn = 2, kGpuOff = 4 };
extern u32 kpqPowerState;

void kpqPowerKick();  // turns it on, if it is not, and waits until it can work
