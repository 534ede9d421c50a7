// Allocates and frees 64 bytes among 50 live blocks.
#pragma once
#include <utility>

#include "kernel/memory/malloc.h"
#include "tests/memory/probe.h"

inline void* allocate_timed() {
  report(kBegin);
  void* const block = malloc(64);
  report(kAllocated);
  return block;
}

inline void free_timed(void* block) {
  report(kBegin);
  free(block);
  report(kFreed);
}

inline void measure_speed() {
  report(kBegin);
  report(kNothingDone);

  void* blocks[50];
  u32 random = 1;
  for (void*& block : blocks) {
    random = random * 1664525 + 1013904223;
    block = malloc(16 + (random >> 16) % 200);
  }
  for (int i = 0; i < 10; ++i) free_timed(allocate_timed());

  // Gaps of many sizes come into being.
  report(kFragmenting);
  for (void*& block : blocks) free_timed(std::exchange(block, allocate_timed()));
}
