#include "sense/heart_rate/memory/alg_arena.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {
struct AlgArena : ::testing::Test {
  AlgArena() {
    alg_arena_reset();
    alg_arena_fault_counts = {};
  }
  static u32 used() { return alg_arena_statistics().cursor - alg_arena_statistics().base; }
};
}  // namespace

TEST_F(AlgArena, AllocatesUpToItsCapacity) {
  EXPECT_EQ(alg_arena_statistics().capacity, 0u);
  alg_arena_alloc(1);
  EXPECT_EQ(used(), 32u);
  alg_arena_reset();
  EXPECT_EQ(alg_arena_alloc(61425), nullptr);
  EXPECT_NE(alg_arena_alloc(61424), nullptr);
  EXPECT_EQ(alg_arena_alloc(~u64{0}), nullptr);
  EXPECT_EQ(alg_arena_calloc(u64{1} << 33, u64{1} << 33), nullptr);
  EXPECT_EQ(alg_arena_fault_counts.exhausted, 3u);
}

TEST_F(AlgArena, ReusesBlocksFreedInAnyOrder) {
  void *const a = alg_arena_alloc(100), *const b = alg_arena_alloc(10), *const c = alg_arena_alloc(50);
  alg_arena_free(a);
  alg_arena_free(b);
  EXPECT_EQ(alg_arena_statistics().in_holes, 128u + 32);
  alg_arena_free(a);
  EXPECT_EQ(alg_arena_fault_counts.double_free, 1u);
  alg_arena_free(c);
  EXPECT_EQ(used(), 0u);
  EXPECT_EQ(alg_arena_statistics().in_holes, 0u);
  int elsewhere;
  alg_arena_free(&elsewhere);
  EXPECT_EQ(alg_arena_fault_counts.foreign_pointer, 1u);
}

TEST_F(AlgArena, KeepsTheContentOfGrowingBlocks) {
  void* const below = alg_arena_alloc(100);
  char* text = static_cast<char*>(alg_arena_alloc(10));
  std::strcpy(text, "pulse");
  EXPECT_EQ(alg_arena_realloc(text, 1000), text);  // the top block grows in place
  alg_arena_free(below);
  char* const lower = static_cast<char*>(alg_arena_realloc(text, 2000));
  EXPECT_EQ(lower, below);
  EXPECT_STREQ(lower, "pulse");
  alg_arena_alloc(1);
  char* const moved = static_cast<char*>(alg_arena_realloc(lower, 3000));
  EXPECT_NE(moved, lower);
  EXPECT_STREQ(moved, "pulse");
  EXPECT_EQ(alg_arena_realloc(moved, 70000), nullptr);
  // The failed call has kept the block.
  EXPECT_STREQ(static_cast<char*>(alg_arena_realloc(moved, 3000)), "pulse");
}
