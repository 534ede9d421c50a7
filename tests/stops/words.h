// Offsets of the probe's registers, through which the images report to their test. Each run makes one mistake, which
// the test selects by its number.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kExpected = 0x08,  // the value is the address of the expected message
  kIgnored = 0x10,   // this configuration does not check the mistake
  kNoMore = 0x18,    // no mistake has this number
};
