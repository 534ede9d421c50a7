// What the image of the exchange reports through the probe. A record's number stands in front of it.
#pragma once
#include "common/types.h"

enum ExchangeReport : u32 {
  kSends = 0x08,     // the number; before
  kHasSent = 0x10,   // and after it
  kReceived = 0x18,  // the number
  kHasNoRoom = 0x20,
};

constexpr u32 kSharedSize = 16384;
