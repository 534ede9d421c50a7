// What tests/power/states tells the probe, by offsets in its window.
#pragma once
#include "common/types.h"

enum Report : u32 {
  kLocalChange = 0x0,  // from << 8 | to
  kHostChange = 0x8,   // the same
  kCount = 0x10,
  kDutyCycle = 0x18,
  kBusError = 0x20,  // a thread that its handler has woken runs
};
