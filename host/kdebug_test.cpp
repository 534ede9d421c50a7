#include "host/kdebug.h"

#include <gtest/gtest.h>

#include "host/fake_coprocessor.h"

namespace {
using Words = std::vector<u64>;

struct Kdebug : testing::Test {
  host::FakeCoprocessor coprocessor;
  host::Kdebug kdebug{coprocessor.mailbox[3], coprocessor.memory};
  Words send_word(u64 word) { return coprocessor.send_word(3, word); }
  static void write(const host::Buffer& ring, u32 slot, u32 id) {
    ring.at<KdebugEvent>(slot * sizeof(KdebugEvent)) = {.time = 24'000'000, .id = id, .arguments = {7}};
  }
};

TEST_F(Kdebug, ReadsEventsFromTheRing) {
  kdebug.start();
  const Words set_up = coprocessor.received_words(3);
  ASSERT_EQ(set_up.size(), 3u);
  EXPECT_EQ(set_up[0] >> 48, 1u);
  EXPECT_EQ(set_up[2], 6ull << 48);
  const auto ring = coprocessor.memory.at(set_up[0] & 0xFFFF'FFFF'FFFF, 4001 * 32);

  for (const u32 slot : {0, 1, 4000}) write(ring, slot, 0x2103'0000 | slot);
  EXPECT_EQ(send_word(4ull << 48 | 2), Words{3ull << 48 | 2});
  EXPECT_EQ(kdebug.events.size(), 2u);
  EXPECT_EQ(host::to_text(kdebug.events[1]).substr(0, 59),
            "1.000000 class 0x21, subclass 0x03, code 0x0001  0x7 0 0 0,");

  // The third event has a slot, but is not written yet.
  EXPECT_EQ(send_word(4ull << 48 | 3), Words{3ull << 48 | 2});
  EXPECT_EQ(send_word(4ull << 48 | 4001), Words{});
  EXPECT_EQ(kdebug.events.size(), 2u);

  for (u32 slot = 2; slot < 4000; ++slot) write(ring, slot, slot);
  EXPECT_EQ(send_word(4ull << 48 | 0), Words{3ull << 48 | 0});
  EXPECT_EQ(kdebug.events.size(), 4001u);

  send_word(4ull << 48 | 2);
  kdebug.reset();
  coprocessor.received_words(3);
  kdebug.events.clear();
  EXPECT_EQ(send_word(4ull << 48 | 1), Words{3ull << 48 | 1}) << "the ring begins at slot 0 again";
  EXPECT_EQ(kdebug.events.size(), 1u);
}

TEST_F(Kdebug, FiltersByClassAndSubclass) {
  kdebug.start();
  const auto filter = coprocessor.memory.at(coprocessor.received_words(3)[1] & 0xFFFF'FFFF'FFFF, 8192);
  kdebug.set_filter(0x21, 0x03, false);
  EXPECT_EQ(filter.at<u8>(0x2103'0000 >> 19), 0xF7);
  EXPECT_EQ(coprocessor.received_words(3), Words{9ull << 48});
  kdebug.set_filter(0x21, 0x03, true);
  EXPECT_EQ(filter.at<u8>(0x2103'0000 >> 19), 0xFF);
}

TEST_F(Kdebug, ReadsEventsFromABufferThatTheCoprocessorProvides) {
  const auto own = coprocessor.memory.allocate(4001 * 32);
  write(own, 0, 0x3101'0000);
  EXPECT_EQ(send_word(4ull << 48 | 1), Words{8ull << 48}) << "the host asks where the events are";
  EXPECT_EQ(send_word(2ull << 48 | own.address >> 12 << 24 | 4001), Words{3ull << 48 | 1});
  write(own, 1, 0x3101'0001);
  EXPECT_EQ(send_word(4ull << 48 | 2), Words{3ull << 48 | 2});
  ASSERT_EQ(kdebug.events.size(), 2u);
  EXPECT_EQ(kdebug.events[0].id, 0x3101'0000u);
  write(own, 2, 0x3101'0002);
  kdebug.read_remaining_events();  // the image stopped before it could announce the event
  EXPECT_EQ(kdebug.events.size(), 3u);
}
}  // namespace
