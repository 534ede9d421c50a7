#include "kernel/memory/region.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {
constexpr u64 kPages = 100;
constexpr VirtualPage kBase{1000};

// A simple model that stores the user of every page; 0: free.
class RegionModel {
 public:
  // Returns the start of the smallest gap that is large enough, the first one among equal gaps.
  u64 best_gap(u64 count) const {
    u64 best = kPages, best_size = kPages + 1;
    for (u64 start = 0, end; start < kPages; start = end) {
      for (end = start + 1; end < kPages && users[end] == users[start];) ++end;
      if (users[start] == 0 && end - start >= count && end - start < best_size) {
        best = start;
        best_size = end - start;
      }
    }
    return best;
  }
  void set(u64 start, u64 count, int user) { std::fill_n(users.begin() + start, count, user); }

  std::vector<int> users = std::vector<int>(kPages);
};

void expect_equal(const Region& region, const RegionModel& model) {
  VirtualPage expected = kBase;
  for (const FreeRangeBlock* block = region.first; block; block = block->next) {
    ASSERT_EQ(block->base, expected) << "the blocks fill the region";
    ASSERT_TRUE(!block->next || block->next->previous == block);
    ASSERT_FALSE(block->next && block->is_free() && block->next->is_free());
    for (u64 i = 0; i < block->pages; ++i)
      ASSERT_EQ(block->is_free(), model.users[static_cast<u64>(block->base) - 1000 + i] == 0);
    expected = block->end();
  }
  ASSERT_EQ(expected, kBase + kPages);
}

TEST(Region, AllocatesFromTheSmallestSufficientGap) {
  Region region;
  RegionModel model;
  ASSERT_EQ(region.add(kBase, kPages, 0), KSQ_ST_OK);
  std::mt19937 random(1);
  for (int step = 1; step < 5000 && !testing::Test::HasFailure(); ++step) {
    const u64 page = random() % kPages;
    if (random() % 2) {
      const u64 count = 1 + random() % 12;
      const u64 expected = model.best_gap(count);
      const FreeRangeBlock* const block = region.allocate(count);
      ASSERT_EQ(block ? static_cast<u64>(block->base) - 1000 : kPages, expected);
      if (block) model.set(expected, count, step);
    } else if (const int user = model.users[page]) {  // releases some of the user's pages
      u64 count = 1;
      while (page + count < kPages && model.users[page + count] == user && random() % 4) ++count;
      FreeRangeBlock* const block = region.find(kBase + page, count);
      ASSERT_TRUE(block);
      ASSERT_EQ(region.release(block, kBase + page, count), KSQ_ST_OK);
      model.set(page, count, 0);
    }
    expect_equal(region, model);
  }
}
}  // namespace
