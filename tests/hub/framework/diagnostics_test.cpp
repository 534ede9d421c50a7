// Diagnostic functions of the framework for its services: trace events, waits for hardware, and crash messages.
#include "tests/hub/framework/diagnostics.h"

#include <gtest/gtest.h>

#include <cstring>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "host/pulvo.h"
#include "hub/framework/profile/protocol.h"
#include "hub/framework/trace/events.h"
#include "hub/framework/trace/format.h"

namespace {
struct Diagnostics : testing::Test {
  Diagnostics() { session.boot(); }

  host::HubService& service() { return machine.driver.service("pressure"); }

  void trace(const TracedEvent& event) {
    EXPECT_EQ(service().command(kTrace, bytes_of(event)).status, IoStatus::ok);
  }

  std::vector<TraceEvent> traced_events() {
    machine.log.request_new_lines();
    session.run_for(soc::kMillisecond);
    std::vector<u32> words;
    for (const auto& record : machine.log.trace) {
      TraceWordRecord piece{};
      std::memcpy(&piece, record.data(), std::min(record.size(), sizeof piece));
      for (u32 i = 0; piece.type == kTraceWordsRecord && i < piece.count; ++i)
        words.push_back(piece.words[i]);
    }
    std::vector<TraceEvent> events;
    for (const host::TraceRecord& record : host::read_trace(words)) {
      if (record.kind != host::TraceRecord::application_data) continue;
      std::memcpy(&events.emplace_back(), record.data.data(),
                  std::min(record.data.size(), sizeof(TraceEvent)));
    }
    return events;
  }

  host::HubMachine machine{"tests/hub/framework/diagnostics"};
  host::Session& session = machine.session;
};

TEST_F(Diagnostics, TheTraceContainsTheSelectedEvents) {
  constexpr u32 kClass = 3 << 20, kSubclass = 1 << 14;
  EXPECT_TRUE(session.run_until([&] { return machine.log.has_line("BEV os log persistence resumed"); },
                                31 * soc::kSecond));
  session.mailbox[10].send(kTraceOn);
  session.run_for(soc::kMillisecond);
  const TraceSelection all_but_one{3, ~(1u << 5)};
  EXPECT_EQ(service().command(kSelect, bytes_of(all_but_one)).status, IoStatus::ok);
  trace({7, kClass | 2 * kSubclass, 0});
  trace({6, kClass | 2 * kSubclass, 0});
  trace({7, kClass | 5 * kSubclass, 0});
  trace({7, kClass | 37 * kSubclass, 0});  // subclass 37 shares its bit with subclass 5
  trace({7, kClass | 33 * kSubclass, 12345});
  session.mailbox[10].send(kTraceOff);
  session.run_for(soc::kMillisecond);

  const auto events = traced_events();
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[0].event, 0x0C03'0203u);
  EXPECT_EQ(events[1].event, 0x0C03'2103u);
  EXPECT_EQ(events[1].sequence, events[0].sequence + 1);
  EXPECT_GT(events[0].time, 12345u);
  EXPECT_EQ(events[1].time, 12345u);
  for (const TraceEvent& event : events) {
    EXPECT_EQ(event.count, 3u);
    EXPECT_EQ(event.arguments[0] << 8 | event.arguments[1] << 4 | event.arguments[2], 0x412u);
  }
}

TEST_F(Diagnostics, ProfilersInitiallyUseTheBuiltInConfiguration) {
  const auto data = machine.driver.service("profile").get(kProfileConfiguration).data;
  std::array<ProfileConfiguration, 2> chosen{};
  ASSERT_EQ(data.size(), sizeof chosen);
  std::memcpy(&chosen, data.data(), sizeof chosen);
  EXPECT_EQ(chosen[0].profiler << 16 | chosen[0].slot << 8 | chosen[0].value, 0x06'0105u);
  EXPECT_EQ(chosen[1].profiler << 16 | chosen[1].slot << 8 | chosen[1].value, 0x0C'0207u);
}

TEST_F(Diagnostics, CoreStaysAwakeOnlyWhileDriversWaitForHardware) {
  session.run_for(soc::kSecond);
  const auto answer = service().command(kWaitTwice);
  Reader sleeps(answer.data);
  EXPECT_EQ(sleeps.read<u32>(), 0u);
  EXPECT_GT(sleeps.read<u32>(), 0u);
  EXPECT_FALSE(sleeps.failed());
}

TEST_F(Diagnostics, CrashLogContainsTheContextOfAFault) {
  service().send(kHaveFault);
  EXPECT_TRUE(session.run_until_stopped());
  ASSERT_FALSE(session.crash_logs.logs.empty());
  const std::string& message = session.crash_logs.logs.back().message;
  EXPECT_NE(message.find("[HMX_crashlog:35] assert: "), std::string::npos) << message;
  EXPECT_TRUE(message.ends_with(" 0x5eed")) << message;
}
}  // namespace
