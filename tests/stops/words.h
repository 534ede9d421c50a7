// What the images that make mistakes tell their test. It gives them the number of the mistake to make.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kExpected = 0x08,  // the value is the address of the text that it should stop with
  kIgnored = 0x10,   // this configuration does not look for the mistake
  kNoMore = 0x18,    // there is no mistake of that number
};
