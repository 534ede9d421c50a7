// The memory of the heart-rate algorithms. Only one of them runs at a time; it empties the arena when it starts and when
// it stops. Blocks lie one on top of the other, and a freed one comes back when all above it are free.
#pragma once
#include "common/types.h"

void alg_arena_reset();
void* alg_arena_alloc(u64 n);  // null: there is not so much
void* alg_arena_calloc(u64 count, u64 elem_size);
void alg_arena_free(void* p);
void* alg_arena_realloc(void* p, u64 n);  // if there is not so much, the block stays as it is

constexpr u32 kAlgArenaSize = 61440;

// What went wrong since the start: nothing stops for it.
struct alg_arena_faults {
  u32 exhausted, double_free, foreign_pointer, corrupt_chain;
};
extern alg_arena_faults alg_arena_fault_counts;

// As the host reads it.
struct AlgArenaStatistics {
  u32 base, capacity, left_at_top, in_holes, cursor, peak_use;
};
AlgArenaStatistics alg_arena_statistics();
