#include "common/value_ring.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

TEST(ValueRing, ContainsTheLatestValuesInOrder) {
  constexpr u32 kCapacity = 5;
  ValueRing<u32, kCapacity> ring;
  std::deque<u32> expected;
  std::minstd_rand random;
  for (u32 value = 0; value < 10'000; ++value) {
    switch (random() % 8) {
      case 0:
      case 1:
      case 2:
        if (expected.size() == kCapacity) expected.pop_front();
        ring.push(value), expected.push_back(value);
        break;
      case 3:
      case 4:
        ASSERT_EQ(ring.add(value), expected.size() < kCapacity);
        if (expected.size() < kCapacity) expected.push_back(value);
        break;
      case 5:
        if (expected.empty()) break;
        ASSERT_EQ(ring.pop_oldest(), expected.front());
        expected.pop_front();
        break;
      case 6:
        if (expected.empty()) break;
        ASSERT_EQ(ring.newest(), expected.back());
        ring.keep_oldest(ring.count() - 1), expected.pop_back();
        break;
      default:
        if (random() % 50 == 0) ring.clear(), expected.clear();
    }
    ASSERT_EQ(ring.count(), expected.size());
    ASSERT_EQ(ring.is_empty(), expected.empty());
    for (u32 i = 0; i < ring.count(); ++i) ASSERT_EQ(ring[i], expected[i]);
  }
}
