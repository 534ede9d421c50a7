// A part of the motion log as the host gets it.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] MotionLogChunk {
  enum : u8 { kLast = 1, kLost = 2 };
  static constexpr u32 kWords = 16;
  static constexpr u32 kTextBits =
      24;  // of a record's last word; above them is how many arguments stand before it

  u8 code = 2;
  u8 flags;
  u16 count;
  u32 number;
  u32 words[kWords];
};
static_assert(sizeof(MotionLogChunk) == 72);
