// Offsets of the probe's registers, through which tests/power/states reports.
#pragma once
#include "common/types.h"

enum Report : u32 {
  kLocalChange = 0x0,  // old state << 8 | new state
  kHostChange = 0x8,   // old and new power state of the host, in the same format
  kCount = 0x10,
  kDutyCycle = 0x18,
  kBusError = 0x20,  // the bus error handler has woken a thread, which now runs
};
