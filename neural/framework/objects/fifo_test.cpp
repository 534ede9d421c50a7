#include "neural/framework/objects/fifo.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

namespace {
TEST(Fifo, ReturnsItemsInOrder) {
  std::mt19937 random(1);
  int values[100];
  for (const u64 size : {1, 3, 8}) {
    CFifo fifo(size);
    std::deque<int*> expected;
    for (int i = 0; i < 1000; ++i) {
      if (random() % 2) {
        int* const item = &values[random() % 100];
        EXPECT_EQ(fifo.Put(item), expected.size() < size ? 0 : -1);
        if (expected.size() < size) expected.push_back(item);
      } else {
        EXPECT_EQ(fifo.Get(), expected.empty() ? nullptr : expected.front());
        if (!expected.empty()) expected.pop_front();
      }
      for (u64 k = 0; k <= size; ++k)
        EXPECT_EQ(fifo.PeekByIndex(k), k < expected.size() ? expected[k] : nullptr);
    }
  }
}

TEST(Pool, ReturnsAlignedPiecesThatDoNotOverlap) {
  CPool pool(3, 10, 64);
  auto* const first = static_cast<u8*>(pool.Get());
  EXPECT_EQ(reinterpret_cast<u64>(first) % 64, 0u);
  EXPECT_EQ(pool.Get(), first + 64);
  EXPECT_EQ(pool.Get(), first + 128);
  EXPECT_EQ(pool.Get(), nullptr);
  // The address sanitizer reports this write if the last piece exceeds the pool's memory.
  std::fill_n(first + 128, 64, u8{1});
}

TEST(IndexPool, ReusesTheNumberThatWasFreeLongest) {
  CIndexPool pool(4);
  for (u64 i = 0; i < 4; ++i) EXPECT_EQ(pool.Get(), i);
  EXPECT_EQ(pool.Get(), CIndexPool::invalidIndex);
  EXPECT_EQ(pool.Return(2), 0);
  EXPECT_EQ(pool.Return(0), 0);
  EXPECT_EQ(pool.Return(4), -1);
  EXPECT_EQ(pool.Return(CIndexPool::invalidIndex), -1);
  EXPECT_EQ(pool.used_count(), 2u);
  EXPECT_EQ(pool.Get(), 2u);
  EXPECT_EQ(pool.Get(), 0u);
}
}  // namespace
