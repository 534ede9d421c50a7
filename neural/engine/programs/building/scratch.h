// A block of memory below 4 GB from which pieces are allocated one after the other.
#pragma once
#include "common/types.h"

struct ScratchAllocator {
  u64 cursor, remaining;

  // Returns a piece aligned to 2^alignment that crosses no multiple of 2^boundary, or 0 if there is no room for it.
  u64 allocate(u64 size, u32 alignment = 0, u32 boundary = 31);
};
