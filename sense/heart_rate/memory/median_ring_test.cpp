#include "sense/heart_rate/memory/median_ring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/heart_rate/memory/sort.h"

TEST(MedianRing, ReturnsTheMedianOfItsWindow) {
  alg_arena_reset();
  std::mt19937 random(5);
  for (const u8 length : {1, 2, 15, 16}) {
    median_ring* const ring = median_ring_create(length);
    std::vector<float> all;
    for (u32 i = 0; i < 100; ++i) {
      all.push_back(static_cast<float>(random() % 20));
      const float median = median_ring_push(ring, all.back());
      EXPECT_EQ(median_ring_is_full(ring), all.size() >= length);
      if (all.size() < length) continue;
      std::vector<float> window(all.end() - length, all.end());
      std::sort(window.begin(), window.end());
      EXPECT_EQ(median, length % 2 ? window[length / 2] : (window[length / 2 - 1] + window[length / 2]) / 2);
    }
  }
}

TEST(MedianRing, ReturnsTheMedianWhileItFills) {
  alg_arena_reset();
  median_ring* const ring = median_ring_create(16);
  EXPECT_EQ(median_ring_push(ring, 1), 1);
  EXPECT_EQ(median_ring_push(ring, 5), 3);
  EXPECT_EQ(median_ring_push(ring, 3), 4);
}

TEST(Sort, SortsRandomValues) {
  std::mt19937 random(6);
  for (u32 count = 0; count < 40; ++count) {
    std::vector<float> values(count);
    for (float& value : values) value = static_cast<float>(random() % 10);
    sort_recursive_f32(std::span(values), [](float a, float b) { return a <= b; });
    EXPECT_TRUE(std::is_sorted(values.begin(), values.end()));
  }
}
