// A report of the motion service that is for the cellular baseband alone, which gets it as it is.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] SidebandPacket {
  enum Code : char { kMotionState = 'A', kHello = 'B', kSecondSignal = 'C' };

  u8 unused = 0;
  u8 size;  // one that has no value ends before it
  u64 time;
  Code code;
  u8 value;
  u8 padding[39]{};
};
static_assert(sizeof(SidebandPacket) == 51);
