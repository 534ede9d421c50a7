// The host's doorbells.
#pragma once
#include "gpu/protocol/layout.h"

// Handles messages to endpoint 33, in interrupt context.
bool kpqHostMessageHandler(void* context, u64 message);

// Doorbells are held during a recovery, and delivered together after it.
void defer_doorbells();
void deliver_deferred_doorbells();
bool are_doorbells_deferred();

// The number of times that the host has rung for work of each level. The counters wrap around.
extern volatile u8 kpqKicks[kGpuPriorityLevelCount];

// Returns a value that changes when the host rings for work of a more urgent level.
inline u32 count_kicks_above(u32 level) {
  u32 kicks = 0;
  for (u32 i = 0; i < level; ++i) kicks = kicks << 8 | kpqKicks[i];
  return kicks;
}
