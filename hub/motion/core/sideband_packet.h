// A report of the motion service for the cellular baseband only, which receives it unchanged.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] SidebandPacket {
  enum Code : char { kMotionState = 'A', kHello = 'B', kSignalSetByHost = 'C' };

  u8 unused = 0;
  u8 size;  // size of the packet; a packet without a value ends before `value`
  u64 time;
  Code code;
  u8 value;
  u8 padding[39]{};
};
static_assert(sizeof(SidebandPacket) == 51);
