/*
 * Plays the coprocessor's side of the crash-log endpoint: it sends buffer words, writes minimal
 * logs to shared memory and checks which logs the host collects and what it answers. A word with
 * an address names the coprocessor's own buffer, and one without an address asks the host for
 * memory.
 */
#include "host/crashlog_endpoint.h"

#include <gtest/gtest.h>

#include "host/fake_coprocessor.h"

namespace {
using Words = std::vector<u64>;

struct CrashLogs : testing::Test {
  host::FakeCoprocessor coprocessor;
  host::CrashLogEndpoint crash_logs{coprocessor.mailbox, coprocessor.memory};

  // Writes a header and an identical trailer 32 bytes later, which is the shortest log without
  // damage: 64 bytes and no sections.
  void write(const host::Buffer& buffer, u32 type) {
    for (const u64 offset : {0, 32})
      buffer.at<CrashLogHeader>(offset) = {.magic = 0x434C4845, .version = 0x301, .length = 64, .kind = type};
  }
};

TEST_F(CrashLogs, ReadsEachLogFromTheCoprocessorsMemoryOnce) {
  const auto own = coprocessor.memory.allocate(64 << 10);
  const u64 word = 0x0011'0000'0000'0000 | own.address;
  EXPECT_EQ(coprocessor.send_word(1, word), Words{});
  EXPECT_TRUE(crash_logs.logs.empty());
  write(own, KSQ_CRASH_MESSAGE_LOG);
  // This word has the same address but a smaller size field, and buffer() must still report the 64
  // KiB offered first.
  coprocessor.send_word(1, 0x0010'1000'0000'0000 | own.address);
  ASSERT_EQ(crash_logs.logs.size(), 1u);
  EXPECT_EQ(crash_logs.logs[0].kind.type, KSQ_CRASH_MESSAGE_LOG);
  EXPECT_EQ(crash_logs.buffer().bytes.size(), 64u << 10);

  // After a sleep, the coprocessor offers the buffer again. It still contains the old log.
  coprocessor.send_word(1, word);
  EXPECT_EQ(crash_logs.logs.size(), 1u);
}

TEST_F(CrashLogs, WorksWithCoprocessorsThatUseAnotherEndpointNumber) {
  const Words answer = coprocessor.send_word(6, 0x0010'1000'0000'0000);
  EXPECT_EQ(answer, Words{0x0010'1000'0000'0000 | crash_logs.buffer().address});
  // The request goes to endpoint 6 because the coprocessor used that one last.
  crash_logs.request();
  EXPECT_EQ(coprocessor.received_words(6), Words{64});
  write(crash_logs.buffer(), KSQ_CRASH_MESSAGE_LOG);
  coprocessor.send_word(6, answer[0]);
  EXPECT_EQ(crash_logs.logs.size(), 1u);
}

TEST_F(CrashLogs, IgnoresBufferAddressesOutsideSharedMemory) {
  EXPECT_EQ(coprocessor.send_word(1, 0x0011'0000'0000'1000), Words{});
  EXPECT_TRUE(crash_logs.logs.empty());
}
}  // namespace
