// What the image tests/links/exchange reports to the probe (tests/probe.h). Each report contains the number of the
// record that it is about.
#pragma once
#include "common/types.h"

enum ExchangeReport : u32 {
  kSends = 0x08,     // about to send the record with this number
  kHasSent = 0x10,   // the record with this number was sent
  kReceived = 0x18,  // has received the record with this number
  kHasNoRoom = 0x20,
};

constexpr u32 kSharedSize = 16384;
