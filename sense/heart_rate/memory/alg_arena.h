// Memory for the heart-rate algorithms. Only one of them runs at a time; it empties the arena at its start and stop.
// Blocks are stacked: the memory of a freed block is available again when all blocks above it are free.
#pragma once
#include "common/types.h"

void alg_arena_reset();
void* alg_arena_alloc(u64 n);  // null: not enough memory
void* alg_arena_calloc(u64 count, u64 elem_size);
void alg_arena_free(void* p);
void* alg_arena_realloc(void* p, u64 n);  // if there is not enough memory, the block stays unchanged

constexpr u32 kAlgArenaSize = 61440;

// Counts of misuse since the start of the image.
struct alg_arena_faults {
  u32 exhausted, double_free, foreign_pointer, corrupt_chain;
};
extern alg_arena_faults alg_arena_fault_counts;

// The statistics in the host's format.
struct AlgArenaStatistics {
  u32 base, capacity, free_bytes_at_top, in_holes, cursor, peak_use;
};
AlgArenaStatistics alg_arena_statistics();
