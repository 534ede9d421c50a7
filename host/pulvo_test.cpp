// needs: host/text.cpp
#include "host/pulvo.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/damage.h"
#include "kernel/trace/pulvo_ring.h"

namespace {
// Words of a trace. left() makes a switch away from `context`; if its time does not fit into one word, it continues in
// words made by more().
constexpr u32 left(u32 context, u32 time) { return time << 11 | context << 3 | 1; }
constexpr u32 more(u32 value) { return value << 1; }
constexpr u32 sync(u32 time) { return time << 6 | 31; }
constexpr u32 masked(u32 time) { return time << 4 | 11; }
constexpr u32 unmasked(u32 time) { return time << 4 | 3; }

TEST(Pulvo, ReadsTheTimeOfEachRecord) {
  const std::vector<u32> words = {sync(1'000),      left(3, 240), masked(24), unmasked(48), left(254, 5),
                                  more(1),          left(253, 7), more(0),    more(1),      left(4, 1),
                                  sync(0x2AA'AAAA), more(1),      left(3, 1)};
  const u64 after_irq = 1'240 + 5 + (1ull << 21), after_sleep = after_irq + 7 + (1ull << 52);
  const struct {
    host::TraceRecord::Kind kind;
    u64 time;
    u32 context;
  } expected[] = {
      {host::TraceRecord::context_ended, 1'240, 3},
      {host::TraceRecord::interrupts_masked, 1'264, 0},
      {host::TraceRecord::interrupts_unmasked, 1'288, 0},
      {host::TraceRecord::context_ended, after_irq, 254},
      {host::TraceRecord::context_ended, after_sleep, 253},
      {host::TraceRecord::context_ended, after_sleep + 1, 4},
      {host::TraceRecord::context_ended, 0x2AA'AAAA + (1ull << 26) + 1, 3},
  };
  const auto records = host::read_trace(words);
  ASSERT_EQ(records.size(), std::size(expected));
  for (std::size_t i = 0; i < records.size(); ++i) {
    EXPECT_EQ(records[i].kind, expected[i].kind) << i;
    EXPECT_EQ(records[i].time, expected[i].time) << i;
    EXPECT_EQ(records[i].context, expected[i].context) << i;
  }
  EXPECT_EQ(to_text(std::span(records).first(2)),
            "  0.000051  thread 3           ran 10.000 us\n  0.000052  interrupts masked\n");
}

TEST(Pulvo, CalculatesTimesOfRecordsBeforeTheFirstTimestamp) {
  const u32 ring[] = {sync(5'000), left(2, 50), more(9), left(1, 100),
                      left(2, 200)};  // the oldest word is at index 2
  const auto records = host::read_trace(host::unroll_ring(ring, 2, 5));
  ASSERT_EQ(records.size(), 3u);
  EXPECT_EQ(records[0].time, 4'800u);
  EXPECT_EQ(records[1].time, 5'000u);
  EXPECT_EQ(records[2].time, 5'050u);
}

// Even after the ring has overwritten old words, the others must yield the newest records.
TEST(Pulvo, ReadsTheKernelsTrace) {
  std::mt19937_64 random(1);
  u32 buffer[64];
  PulvoRing ring;
  ring.start(buffer, std::size(buffer));
  struct Switch {
    u64 time;
    u32 context;
  };
  std::vector<Switch> written;
  for (u64 now = random() >> 8; written.size() < 3000;) {
    const u64 previous = now, ran = random() >> (10 + random() % 54);
    now += ran;
    written.push_back({now, static_cast<u32>(random() % 256)});
    ring.add_context_switch(written.back().context, ran, previous);

    std::vector<u32> words;
    for (u32 i = 0; i < ring.count(); ++i) words.push_back(ring[i]);
    const auto read = host::read_trace(words);
    ASSERT_GE(read.size(), std::min<std::size_t>(written.size(), 10));
    const bool is_absolute = std::ranges::any_of(
        words, [](u32 word) { return PulvoWord{word}.sync_mark == PulvoWord::kSyncMark; });
    const u64 start = is_absolute ? 0 : written.back().time - read.back().time;
    for (std::size_t i = 1; i <= read.size(); ++i) {
      ASSERT_EQ(start + read.end()[-i].time, written.end()[-i].time) << i;
      ASSERT_EQ(read.end()[-i].context, written.end()[-i].context);
    }
  }
}

TEST(Pulvo, ReturnsDataThatTheFirmwareAddedToTheTrace) {
  u32 buffer[64];
  PulvoRing ring;
  ring.start(buffer, std::size(buffer));
  const u64 times[] = {0, 24, u64{1} << 40};
  const std::string texts[] = {"", "four", {"\x7F\0\xFF", 3}};
  for (const u64 time : times)
    for (const std::string& text : texts)
      ring.add_data({reinterpret_cast<const u8*>(text.data()), text.size()}, time, 2'400);
  u32 words[std::size(buffer)];
  const auto records = host::read_trace({words, ring.remove(words)});
  ASSERT_EQ(records.size(), 9u);
  for (std::size_t i = 0; i < records.size(); ++i) {
    EXPECT_EQ(records[i].time, 2'400 + times[i / 3]);
    EXPECT_EQ(records[i].data, texts[i % 3]);
  }
  EXPECT_EQ(to_text(std::span(records).subspan(4, 2)), "  0.000101  \"four\"\n  0.000101  7f 00 ff\n");
}

TEST(Pulvo, SurvivesRandomWords) {
  std::mt19937 random(1);
  std::vector<u32> words(100'000);
  for (u32& word : words) word = random();
  EXPECT_GT(host::read_trace(words).size(), 10'000u);
}
}  // namespace
