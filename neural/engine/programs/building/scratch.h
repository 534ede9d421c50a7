// A block of memory below 4 GB that is used up piece by piece.
#pragma once
#include "common/types.h"

struct Scratch {
  u64 cursor, remaining;

  // Aligned to 2^alignment, and not across a multiple of 2^boundary. 0: there is no such piece left.
  u64 take(u64 size, u32 alignment = 0, u32 boundary = 31);
};
