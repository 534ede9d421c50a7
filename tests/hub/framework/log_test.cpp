// needs: images/hubfw
// The packed log of the always-on image, as the host decodes it.
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/pulvo.h"
#include "host/text.h"
#include "hub/framework/trace/format.h"
#include "kernel/protocol/buffer_word.h"

namespace {
struct PackedLog : testing::Test {
  PackedLog() { session.boot(); }

  host::HubMachine machine;
  host::Session& session = machine.session;
  host::PackedLog& log = machine.log;
};

TEST_F(PackedLog, HostDecodesEntriesToReadableText) {
  EXPECT_FALSE(log.has_line("BEV IS READY")) << "the start is kept quiet";
  EXPECT_TRUE(session.run_until([&] { return log.has_line("===( BEV IS READY )==="); }, 31 * soc::kSecond));
  EXPECT_TRUE(log.has_line("BEV os log persistence resumed"));
  EXPECT_TRUE(std::ranges::is_sorted(log.lines, {}, &host::PackedLogLine::time));
  (void)machine.driver.service("HMXApp").set(71, u32{12345});
  log.request_new_lines();
  session.run_for(soc::kMillisecond);
  EXPECT_TRUE(log.has_line("AssertMacros:   error: e00002c"));
  EXPECT_EQ(machine.driver.service("bev-vadde").set(218, 0.9375f), IoStatus::ok);
  log.request_new_lines();
  session.run_for(soc::kMillisecond);
  EXPECT_TRUE(log.has_line("Validated upper threshold: 0.937500"));
  session.mailbox[32].send(0xB0'0000'0000'1234);  // an unknown message
  session.run_for(soc::kMillisecond);
  log.request_new_lines();
  session.run_for(soc::kMillisecond);
  EXPECT_TRUE(log.has_line("unexpected: msg=00b0000000001234"));
}

// The host overwrites the oldest records instead of reading them, and then the log's memory becomes full.
TEST_F(PackedLog, ContinuesAfterTheHostHasDamagedItsMemory) {
  const auto write_lines = [&](u32 count) {
    for (u32 i = 0; i < count; ++i) (void)machine.driver.service("HMXApp").set(71, i);  // refused and logged
  };
  write_lines(200);
  for (const host::MailboxTransfer& traffic : session.mailbox.transcript) {
    if (!traffic.from_host || traffic.endpoint != 8) continue;
    const SharedBuffer ring = decode_buffer(traffic.word);
    std::ranges::fill(session.memory.at(ring.address, ring.size).bytes.subspan(sizeof(PackedLogRing), 1000),
                      std::byte{0xFF});
  }
  write_lines(1500);
  EXPECT_TRUE(
      session.run_until([&] { return log.has_line("BEV os log persistence resumed"); }, 31 * soc::kSecond));
}

TEST_F(PackedLog, ContinuesAfterTheHostRestartsTheEndpoint) {
  const auto write_lines = [&] {
    for (u32 i = 0; i < 200; ++i) (void)machine.driver.service("HMXApp").set(71, i);  // refused and logged
  };
  ASSERT_TRUE(
      session.run_until([&] { return log.has_line("BEV os log persistence resumed"); }, 31 * soc::kSecond));
  for (const bool misses_announcement : {false, true}) {
    SCOPED_TRACE(misses_announcement);
    log.enable_reading(!misses_announcement);
    write_lines();
    log.stop();
    write_lines();
    session.run_for(soc::kMillisecond);
    constexpr u32 kDram = 1 << 1;
    EXPECT_FALSE(machine.chip.window("power gates").get(0) & kDram) << "the DRAM remains powered";
    log.enable_reading(true);
    log.lines.clear();
    log.start();
    session.run_for(soc::kMillisecond);
    EXPECT_GT(log.lines.size(), 150u);
  }
}

TEST(PackedLogStart, IgnoresOtherMessagesUntilTheHostProvidesMemory) {
  host::HubMachine machine;
  host::Endpoint& endpoint = machine.session.mailbox[8];
  bool has_answered = false;
  machine.session.mailbox.on_traffic = [&](const host::MailboxTransfer& traffic) {
    if (traffic.endpoint != endpoint.number || std::exchange(has_answered, true)) return;
    for (const u64 word : {u64{kLogRequestAll} << 56, u64{0x0010'1000'0000'0123}}) endpoint.send(word);
  };
  EXPECT_NO_THROW(machine.session.boot());
  EXPECT_TRUE(has_answered);
}

// The host's driver for the log ends during the start, before it has provided memory.
TEST(PackedLogStart, RepeatsItsRequestForMemoryForARestartedDriver) {
  constexpr u32 kEndpoint = 8;
  host::HubMachine machine;
  host::Session& session = machine.session;
  bool is_requested = false;
  session.mailbox[kEndpoint].on_message([&](u64) { is_requested = true; });
  session.start();
  ASSERT_TRUE(session.run_until([&] { return is_requested; }));
  session.management.stop(kEndpoint);
  session.run_for(soc::kMillisecond);
  const host::PackedLog new_driver(session);
  session.management.start(kEndpoint);
  EXPECT_TRUE(session.run_until(session.is_up, 2 * soc::kSecond));
}

// The image sends only the end of a long path; the host completes it.
TEST(Syslog, ShowsCompleteSourcePaths) {
  host::HubMachine machine;
  machine.session.boot();
  machine.driver.start();
  machine.session.run_for(soc::kSecond);
  const auto& lines = machine.session.syslog.lines;
  EXPECT_GT(lines.size(), 20u);
  for (const auto& line : lines) EXPECT_TRUE(line.source.starts_with("hub/")) << line.source;
}

// On request, the log contains the words of the kernel's trace, between two lists of the threads.
TEST_F(PackedLog, ContainsTheKernelTraceIfTheHostRequestsIt) {
  (void)session.run_until([&] { return log.has_line("BEV os log persistence resumed"); }, 31 * soc::kSecond);
  EXPECT_TRUE(log.trace.empty());
  host::Endpoint& pulvo = session.mailbox[10];
  for (const TraceRequest request : {kTraceOn, kTraceOff}) {
    pulvo.send(request);
    session.run_for(soc::kSecond);
    log.request_new_lines();
    session.run_for(soc::kMillisecond);
  }
  std::vector<u32> words;
  std::map<std::string, u64> threads;
  u32 headers = 0;
  for (u64 i = 0; i < log.trace.size(); ++i) {
    Reader record(log.trace[i]);
    EXPECT_EQ(record.read<u64>(), i);
    const u32 type = record.read<u32>();
    if (type == kTraceThreadRecord) {
      const auto thread = Reader(log.trace[i]).read<TracedThread>();
      threads[host::text_of(thread.name)] = thread.id;
    }
    headers += type == kTraceHeaderRecord;
    if (type != kTraceWordsRecord) continue;
    record.read<u64>();
    while (record.remaining()) words.push_back(record.read<u32>());
  }
  EXPECT_EQ(headers, 2u);
  ASSERT_TRUE(threads.contains("pulvo_wl"));
  EXPECT_TRUE(std::ranges::any_of(host::read_trace(words), [&](const host::TraceRecord& switched) {
    return switched.kind == host::TraceRecord::context_ended && switched.context == threads["pulvo_wl"];
  }));
}
}  // namespace
