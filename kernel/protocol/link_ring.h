// A ring in memory that two processors share. Each index has a cache line of its own, since only one of them writes it.
#pragma once
#include "common/types.h"

struct LinkRing {
  static constexpr u32 kFormat = 7 << 16 | 6;

  alignas(64) u32 data_size;
  u32 format;
  alignas(64) u32 read;  // offsets in the data, which follows
  alignas(64) u32 write;
};
static_assert(sizeof(LinkRing) == 192);
