// Checks memory requests of other processors. They must leave a reserve, because the image can't continue without
// memory.
#pragma once
#include "kernel/memory/malloc.h"

inline bool zlk_has_memory_for(u64 size) {
  constexpr u64 kReserve = 64 << 10;
  return KSQ_heap_free() >= kReserve + size;
}
