#include "kernel/devices/hash_table.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "kernel/native/interrupts.h"

namespace {
constexpr u32 kBuckets = 19;

u64 nodes_of(const _ksq_hash_table& table) {
  u64 count = 0;
  for (u32 i = 0; i < table.bucket_count; ++i) {
    const _ksq_hash_table::Node* last = nullptr;
    for (const auto* node = table.buckets[i].first; node; node = node->next, ++count) {
      EXPECT_EQ(node->previous, last);
      last = node;
    }
    EXPECT_EQ(table.buckets[i].last, last);
  }
  return count;
}

void destroy(_ksq_hash_table& table) {
  for (u32 i = 0; i < table.bucket_count; ++i)
    while (auto* node = table.buckets[i].first) {
      table.buckets[i].first = node->next;
      free(node);
    }
  free(table.buckets);
}

TEST(HashTable, KeepsTheLatestValueOfEachKey) {
  u32 (*const hashes[])(u64) = {nullptr, [](u64 key) { return static_cast<u32>(key >> 32); },
                                [](u64) { return 7u; }};
  for (const auto hash : hashes) {
    _ksq_hash_table table;
    ASSERT_EQ(_ksq_hash_table_init(&table, kBuckets, hash), KSQ_ST_OK);
    std::map<u64, u64> expected;
    std::mt19937_64 random(1);
    for (int i = 0; i < 500; ++i) {
      const u64 key = random() % 100 << (random() % 2 * 32), value = random();
      expected[key] = value;
      ASSERT_EQ(_ksq_hash_table_insert(&table, key, value), KSQ_ST_OK);
    }
    EXPECT_EQ(nodes_of(table), expected.size());
    for (const auto& [key, value] : expected) {
      u64 found = 0;
      EXPECT_EQ(_ksq_hash_table_lookup(&table, key, &found), KSQ_ST_OK);
      EXPECT_EQ(found, value);
    }
    u64 untouched = 5;
    EXPECT_EQ(_ksq_hash_table_lookup(&table, 1000, &untouched), KSQ_ST_NOT_FOUND);
    EXPECT_EQ(untouched, 5u);
    destroy(table);
  }
}

TEST(HashTable, ReadOnlyTableNeedsNoLock) {
  _ksq_hash_table table;
  ASSERT_EQ(_ksq_hash_table_init(&table, kBuckets, nullptr), KSQ_ST_OK);
  ASSERT_EQ(_ksq_hash_table_insert(&table, 1, 2), KSQ_ST_OK);
  table.read_only = 1;
  // Simulates a lookup by an interrupt handler while the interrupted code holds the lock.
  table.lock.word = 1;
  u64 value = 0;
  EXPECT_EQ(_ksq_hash_table_lookup(&table, 1, &value), KSQ_ST_OK);
  EXPECT_EQ(value, 2u);
  EXPECT_EQ(table.lock.word, 1u);
  EXPECT_EQ(_ksq_hash_table_insert(&table, 1, 3), KSQ_ST_BAD_STATE);
  destroy(table);
}
}  // namespace
