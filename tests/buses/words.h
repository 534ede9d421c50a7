// What the test image and its test tell each other through the probe's registers, by offset.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kStatus = 0x08,       // of each access to the chip
  kIdentity = 0x10,     // register 15 of the chip
  kTemperature = 0x18,  // its result
  kStart = 0x20,        // a sequence is started,
  kResult = 0x28,       // and its result is there
};
