// needs: host/crashlog_text.cpp
#include "host/crashlog.h"

#include <gtest/gtest.h>

#include <cstring>

#include "host/damage.h"
#include "kernel/protocol/management_word.h"
#include "kernel/protocol/thread_state.h"

namespace {
std::vector<std::byte> operator+(std::vector<std::byte> left, std::span<const std::byte> right) {
  left.insert(left.end(), right.begin(), right.end());
  return left;
}

// Appends the raw bytes of each value in the order of the arguments, with nothing between them.
// Character arrays include their terminating zero.
template <typename... T>
std::vector<std::byte> bytes(const T&... values) {
  std::vector<std::byte> all;
  ((all = std::move(all) + std::as_bytes(std::span(&values, 1))), ...);
  return all;
}

// Pads the data with zeros to a multiple of 16 and puts a 16-byte head before it, whose length
// counts both. The message section below holds 4 + 17 = 21 bytes, which become 32, so its length
// is 48.
std::vector<std::byte> section(u32 tag, std::vector<std::byte> data) {
  data.resize((data.size() + 15) / 16 * 16);
  return bytes(tag, u32{0xEFEFEFEF}, u32{0x100}, static_cast<u32>(data.size() + 16)) + data;
}

// The same 32-byte header is placed before and after the sections, as the reader compares the two.
// The 64 in the length stands for both copies.
std::vector<std::byte> log_of(const std::vector<std::byte>& sections, u32 kind) {
  const auto header = bytes(u32{0x434C4845}, u32{0x301}, static_cast<u32>(sections.size() + 64), kind, u64{0},
                            u32{0}, u32{0});
  return header + sections + header;
}

_ksq_thread_context write_to_null() {
  _ksq_thread_context frame{};
  frame.x[8] = 0x1234;
  frame.pc = 0x4010;
  frame.fault_address = 0x18;
  // All ones means that no physical address is known, so the text must not show one.
  frame.fault_physical = ~u64{0};
  frame.syndrome = 0x96000045;
  return frame;
}

// The caller must put exactly `calls` addresses after this record, or the reader takes the
// following bytes for the wrong thing. The name must fit the record's array.
CrashLogThread thread(u32 id, const char* name, u32 state, u32 calls) {
  CrashLogThread thread{
      .id = id, .base_priority = 15, .priority = 16, .state = state, .stack_size = 4096, .stack_used = 960};
  thread.call_count = calls;
  std::strcpy(thread.name, name);
  return thread;
}

// Contains one section for each of the nine tags that the reader knows, and Xapp as one that it
// does not. Other tests damage this log or look for parts of its text.
std::vector<std::byte> complete_log() {
  const char message[] = "left 7, right 9\n", version[] = "Kessa: 1 - Client: test";
  const std::array<u8, 16> uuid = {0xAB};
  // The two messages use the same endpoint. That one is shown as sent and the other as received
  // follows from bits in their times.
  const ManagementWord hello{0x0010'0000'000C'000C}, reply{0x0020'0001'000C'000C};
  return log_of(
      section('Cstr', bytes(u32{1}, message)) + section('Cver', bytes(uuid, version)) +
          section('Ctim', bytes(u64{48'000'000})) +
          section('Crg8', bytes(u32{4}, u32{828}, write_to_null())) +
          section('Ccst', bytes(u32{2}, u32{0x8000'0000}, u64{0x4010}, u64{0x4100}, u64{0xFFFF'FF02})) +
          section('Cksq', bytes(thread(2 | 1u << 31, "main", KSQ_THRSTATE_RUNNABLE, 0),
                                thread(5, "power", KSQ_THRSTATE_BLOCKED, 2), u64{0x4104}, u64{0x4000})) +
          section('Cmbx', bytes(CrashMailbox{}, MessageLogEntry{0, hello.word, 24'000'000},
                                MessageLogEntry{0, reply.word, 24'000'025})) +
          section('Ccdp', bytes(CrashMapping{0x1000, 0x8'0000'1000, 0x2000})) +
          section('Csta', bytes(CrashPowerCounters{3, 1, 80})) + section('Xapp', bytes(u64{1}, u64{2})),
      4);
}

// Gives `store` the range from 0x4000 and `main` the range from 0x4100 up to 0x4200, so the
// address 0x4010 reads as store + 0x10.
host::Symbols symbols() {
  host::Symbols symbols;
  symbols.add_function("store", 0x4000);
  symbols.add_function("main", 0x4100);
  symbols.add_code_end(0x4200);
  return symbols;
}

TEST(CrashLog, ReadsAllSections) {
  const auto log = host::read_crash_log(complete_log()).value();
  EXPECT_TRUE(log.damage.empty());
  EXPECT_EQ(log.kind.type, kDataAbort);
  EXPECT_EQ(log.message, "left 7, right 9\n");
  EXPECT_EQ(log.uuid[0], 0xAB);
  EXPECT_EQ(log.registers->x[8], 0x1234u);
  EXPECT_EQ(log.calls->thread, 2u);
  // The last entry is not an address but the code for the end of the stack, and the reader must
  // pass it on unchanged.
  EXPECT_EQ(log.calls->addresses, (std::vector<u64>{0x4010, 0x4100, kChainHasNullFrame}));
  ASSERT_EQ(log.threads.size(), 2u);
  // The main thread's record announces no calls and is followed directly by that of the power
  // thread, so this also checks that the reader finds the second record.
  EXPECT_EQ(log.thread("power")->calls, (std::vector<u64>{0x4104, 0x4000}));
  EXPECT_EQ(log.routes.at(0).messages.at(1).payload, 0x0020'0001'000C'000Cu);
  EXPECT_EQ(log.memory_map.at(0).length, 0x2000u);
  EXPECT_EQ(log.power->duty_cycle, 80);
  EXPECT_EQ(log.other_sections.at(0).data.size(), 16u);
}

// The times assume 24 million ticks per second: 48,000,000 ticks are 2 s, and 24,000,025 are
// 1.000001 s.
TEST(CrashLog, DescribesTheCrashInPlainText) {
  const auto text = to_text(host::read_crash_log(complete_log()).value(), symbols());
  for (const char* part : {
           "crash log: data abort after 2.000000 s\n  left 7, right 9\n  Kessa: 1 - Client: test\n",
           "at store + 0x10",
           "data abort: write, no mapping at level 1, address 0x18\n",
           "calls in thread 2\n    store + 0x10\n    main\n    (end of the stack)\n",
           "2 \"main\", priority 16 (from 15), running, 960 of 4096 bytes of stack used\n",
           "5 \"power\", priority 16 (from 15), waits for 0",
           "1.000000 <- management    hello, versions 12 to 12\n",
           "1.000001 -> management    version 12 accepted, options 0x1\n",
           "section Xapp, 16 bytes",
       })
    EXPECT_NE(text.find(part), std::string::npos) << part << "\nis not in\n" << text;
}

// The first two syndromes differ only in bit 10, which marks the fault address as not valid. The
// frame holds the address 0x18 in all cases, and the line break at the end of each expected text
// makes a wrongly added address fail the test.
TEST(CrashLog, ShowsTheFaultAddressOnlyIfTheExceptionSetsIt) {
  constexpr std::pair<u32, const char*> kCases[] = {
      {0x96000010, "data abort: read, no answer from the bus, address 0x18\n"},
      {0x96000410, "data abort: read, no answer from the bus\n"},
      {0xBE000000, "asynchronous abort\n"},
  };
  for (const auto& [syndrome, line] : kCases) {
    _ksq_thread_context frame = write_to_null();
    frame.syndrome = syndrome;
    const auto log = log_of(section('Crg8', bytes(u32{4}, u32{828}, frame)), 4);
    const auto text = to_text(host::read_crash_log(log).value(), symbols());
    EXPECT_NE(text.find(line), std::string::npos) << line << "is not in\n" << text;
  }
}

TEST(CrashLog, IsRecognisedByItsMagicNumber) {
  EXPECT_FALSE(host::read_crash_log({}));
  EXPECT_FALSE(host::read_crash_log(std::vector(1024, std::byte{0xEF})));
}

// Overwrites one word of a good log and returns the first damage noted. A changed version or
// length in the header also makes it differ from the trailer, but those checks come earlier and so
// determine the result.
TEST(CrashLog, ReportsDamage) {
  const auto good = complete_log();
  const auto first_damage = [&](std::size_t offset, u32 word) {
    auto bad = good;
    std::memcpy(&bad[offset], &word, sizeof word);
    const auto log = host::read_crash_log(bad).value();
    return log.damage.empty() ? "" : log.damage[0];
  };
  EXPECT_EQ(first_damage(4, 0x302), "unknown version 0x302");
  EXPECT_EQ(first_damage(8, 1 << 20), "the log says that it has 1048576 bytes");
  EXPECT_EQ(first_damage(28, ~0u), "the log was not finished");
  // This is the length field in the trailer, 8 bytes into its 32, while the header stays intact.
  EXPECT_EQ(first_damage(good.size() - 24, 1), "header and trailer differ");
  // Offset 32 is the first section, and its length is the last word of the 16-byte head. Too large
  // a length and one smaller than the head must give the same message.
  EXPECT_EQ(first_damage(32 + 12, 1 << 20), "section Cstr passes the end");
  EXPECT_EQ(first_damage(32 + 12, 0), "section Cstr passes the end");
}

TEST(CrashLog, SurvivesRandomDamage) {
  int read = 0;
  host::test_with_damaged_data(complete_log(), [&](std::span<const std::byte> bad) {
    if (const auto log = host::read_crash_log(bad)) read += !to_text(*log, symbols()).empty();
  });
  // Without this the test would also pass if nearly every damaged log were rejected at the magic
  // number.
  EXPECT_GT(read, 1000);
}
}  // namespace
