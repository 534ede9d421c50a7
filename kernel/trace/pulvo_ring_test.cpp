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

TEST_F(PulvoRingTest, LongTimesTakeMoreWords) {
  const struct {
    u64 time;
    u32 words;
  } cases[] = {{0, 1}, {(1 << 21) - 1, 1}, {1 << 21, 2}, {(u64{1} << 52) - 1, 2}, {u64{1} << 52, 3}};
  start(64);
  ring.switched(1, 0, 0);  // with the first sync
  for (const auto& [time, words] : cases) {
    const u32 before = ring.count();
    ring.switched(1, time, 0);
    EXPECT_EQ(ring.count() - before, words) << time;

    u64 read = PulvoWord{ring[before]}.switch_time;
    for (u32 i = 1; i < words; ++i)
      read |= u64{PulvoWord{ring[before + i]}.continuation} << (21 + 31 * (i - 1));
    EXPECT_EQ(read, time);
  }
}

TEST_F(PulvoRingTest, KeepsTheNewestWordsAndSyncsAfterEachWrap) {
  start(4);
  for (u32 i = 0; i < 3; ++i)
    ring.switched(i, 10, 100 + i);  // the sync before the first fills the fourth word
  ring.switched(3, 10, 777);
  EXPECT_EQ(ring.count(), 4u);
  EXPECT_EQ(PulvoWord{ring[2]}.sync_mark, PulvoWord::kSync);
  EXPECT_EQ(PulvoWord{ring[2]}.sync_time, 777u);
  EXPECT_EQ(PulvoWord{ring[3]}.context_left, 3u);
  EXPECT_EQ(PulvoWord{ring[0]}.context_left, 1u);
}
}  // namespace
