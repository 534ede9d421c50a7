#include "kernel/trace/pulvo_ring.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
struct PulvoRingTest : testing::Test {
  void start(u32 words) {
    memory.resize(words);
    ring.start(memory.data(), words);
  }
  std::vector<u32> memory;
  PulvoRing ring;
};

TEST_F(PulvoRingTest, StoresLongDurationsInSeveralWords) {
  const struct {
    u64 time;
    u32 words;
  } cases[] = {{0, 1}, {(1 << 21) - 1, 1}, {1 << 21, 2}, {(u64{1} << 52) - 1, 2}, {u64{1} << 52, 3}};
  start(64);
  ring.add_context_switch(1, 0, 0);  // the first event also needs a word for the absolute time
  for (const auto& [time, words] : cases) {
    const u32 before = ring.count();
    ring.add_context_switch(1, time, 0);
    EXPECT_EQ(ring.count() - before, words) << time;

    u64 read = PulvoWord{ring[before]}.switch_time;
    for (u32 i = 1; i < words; ++i)
      read |= u64{PulvoWord{ring[before + i]}.continuation} << (21 + 31 * (i - 1));
    EXPECT_EQ(read, time);
  }
}

TEST_F(PulvoRingTest, RecordsTheAbsoluteTimeAgainWhenTheBufferWraps) {
  start(4);
  for (u32 i = 0; i < 3; ++i)
    ring.add_context_switch(
        i, 10, 100 + i);  // the first entry is preceded by the absolute time, so the ring is full
  ring.add_context_switch(3, 10, 777);
  EXPECT_EQ(ring.count(), 4u);
  EXPECT_EQ(PulvoWord{ring[2]}.sync_mark, PulvoWord::kSyncMark);
  EXPECT_EQ(PulvoWord{ring[2]}.sync_time, 777u);
  EXPECT_EQ(PulvoWord{ring[3]}.context_left, 3u);
  EXPECT_EQ(PulvoWord{ring[0]}.context_left, 1u);
}

TEST_F(PulvoRingTest, OverwritesTheOldestWordsWhenFull) {
  start(8);
  for (u32 i = 0; i < 10; ++i)
    ring.add_context_switch(i, 1, 0);  // the ring adds two words with absolute times
  EXPECT_TRUE(ring.is_full());
  std::vector<u32> contexts;
  u32 words[3];
  while (const u32 count = ring.remove(words))
    for (const u32 word : std::span(words, count)) {
      if (PulvoWord{word}.switch_mark == PulvoWord::kContextSwitchMark)
        contexts.push_back(PulvoWord{word}.context_left);
      EXPECT_FALSE(ring.is_full());
    }
  EXPECT_EQ(contexts, (std::vector<u32>{3, 4, 5, 6, 7, 8, 9}));
  ring.add_context_switch(1, 1, 0);
  EXPECT_EQ(ring.remove(words), 1u);
}
}  // namespace
