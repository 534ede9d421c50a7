#include "hub/framework/logging/coalescer.h"

#include <gtest/gtest.h>

#include <vector>

#include "hub/framework/logging/packed_record.h"

extern "C" const char __hmx_log_strings[] = "%s\0%d";

namespace {
struct Consumer final : LogConsumer {
  KSQ_status attach(LogCoalescer&) override { return KSQ_ST_OK; }
  void notify() override { ++notices; }
  u32 notices = 0;
} consumer;
}  // namespace
LogConsumer& KSQ_log_consumer = consumer;

namespace {
struct LogCoalescerTest : testing::Test {
  static constexpr u32 kLogBufferSize = 2048;

  LogCoalescerTest() {
    EXPECT_EQ(_ksq_log_coalescer_init(&log, kLogRecords, sizeof memory, memory), KSQ_ST_OK);
  }

  KSQ_status write(u32 size, u8 level = 5) {
    const std::vector<u8> record(size, 0xAB);
    return _ksq_log_coalescer_write(&log, level, size, record.data());
  }
  std::vector<u8> take() {
    const auto entries = log.written();
    std::vector<u8> bytes(entries.size);
    log.bytes.read(entries.start, std::as_writable_bytes(std::span(bytes)));
    log.release(entries);
    return bytes;
  }

  alignas(8) u8 memory[kLogBufferSize + sizeof(PackedLogRing)];
  LogCoalescer log;
};

TEST_F(LogCoalescerTest, RefusesRecordsBelowTheMinimumLogLevel) {
  log.minimum_level = 3;
  const struct {
    u32 size;
    u8 level;
    KSQ_status status;
  } cases[] = {{10, 2, LogCoalescer::kBelowMinimumLevel},
               {10, 3, KSQ_ST_OK},
               {511, 5, KSQ_ST_OK},
               {512, 5, KSQ_ST_INVALID}};
  for (const auto& [size, level, status] : cases)
    EXPECT_EQ(write(size, level), status) << size << ' ' << int{level};
  EXPECT_EQ(log.written().count, 2u);
}

TEST_F(LogCoalescerTest, RefusesRecordsWhenFullAndNotifiesItsConsumer) {
  consumer.notices = 0;
  u32 written = 0;
  while (write(93) == KSQ_ST_OK) ++written;
  EXPECT_EQ(written, kLogBufferSize / 100);
  EXPECT_EQ(consumer.notices, written / 2 + 1) << "from half the ring on, and for the refused one";
  take();
  EXPECT_EQ(write(93), KSQ_ST_OK);
}

TEST_F(LogCoalescerTest, ReturnsEntriesInOrderAcrossTheEndOfTheRing) {
  for (u32 i = 0; i < 1000; ++i) {
    for (const u32 size : {100u, i % 400}) ASSERT_EQ(write(size), KSQ_ST_OK);
    ASSERT_EQ(log.written().count, 2u);
    const auto bytes = take();
    ASSERT_EQ(bytes.size(), 100 + i % 400 + 2 * PackedLogEntry::kSize);
    ASSERT_EQ(bytes[106], 0xAB);
  }
}

// A writer can be interrupted before its entry is complete. Until then, later entries cannot be read either.
TEST_F(LogCoalescerTest, HidesEntriesThatAreStillBeingWritten) {
  for (u32 i = 0; i < 100; ++i) {  // the ring's memory is reused, so it has contained other entries
    ASSERT_EQ(write(93), KSQ_ST_OK);
    take();
  }
  const u32 at = log.write_index;
  log.write_index = log.bytes.advance(at, PackedLogEntry::kSize);  // an interrupted writer has reserved space
  ASSERT_EQ(write(10), KSQ_ST_OK);
  EXPECT_EQ(log.written().count, 0u);
  log.bytes.data[at] = std::byte{1};
  EXPECT_EQ(log.written().count, 2u);
}

TEST_F(LogCoalescerTest, CopiesStringArgumentsIntoTheRecord) {
  const char* const none = nullptr;
  ASSERT_EQ(_ksq_os_log_write(&log, 5, __hmx_log_strings + 3, LogArguments("ab", 7u, none).bytes()),
            KSQ_ST_OK);
  auto bytes = take();
  bytes.erase(bytes.begin(), bytes.begin() + PackedLogEntry::kSize);
  EXPECT_EQ(bytes, (std::vector<u8>{3,    0,   0,   0,   2,   3,  // text, flags, count
                                    0x20, 4,   0,   0,   2,   0,  // "ab"
                                    0x00, 4,   7,   0,   0,   0,  //
                                    0x20, 4,   2,   0,   6,   0,  // "<null>"
                                    'a',  'b', '<', 'n', 'u', 'l', 'l', '>'}));

  const u8 data[300] = {1, 2, 3};
  const u8* const at = data;
  u8 arguments[2 + 6 + 10] = {2, 2, kLogLength, 4, 3, 0, 0, 0, kLogBytes, 8};
  std::memcpy(arguments + 10, &at, sizeof at);
  ASSERT_EQ(_ksq_os_log_write(&log, 5, __hmx_log_strings, arguments), KSQ_ST_OK);
  bytes = take();
  bytes.erase(bytes.begin(), bytes.begin() + PackedLogEntry::kSize);
  EXPECT_EQ(bytes, (std::vector<u8>{0, 0, 0, 0, 2, 1, 0x30, 3, 1, 2, 3}));
  arguments[8] = 0x40;
  EXPECT_EQ(_ksq_os_log_write(&log, 5, __hmx_log_strings, arguments), KSQ_ST_BAD_STATE);
}
}  // namespace
