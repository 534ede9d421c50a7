// What the host says while the firmware runs.
#pragma once
#include "gpu/protocol/layout.h"

bool kpqHostMessageHandler(void* context, u64 message);  // of endpoint 33, in interrupt context

// During a recovery the threads hear nothing of it; then all at once.
void hold_doorbells();
void release_doorbells();

// How often the host has rung for work of each level. It counts over.
extern volatile u8 kpqKicks[kGpuLevels];
inline u32 kicks_above(
    u32 level) {  // for more urgent levels; the value means nothing but whether there are new ones
  u32 kicks = 0;
  for (u32 i = 0; i < level; ++i) kicks = kicks << 8 | kpqKicks[i];
  return kicks;
}
