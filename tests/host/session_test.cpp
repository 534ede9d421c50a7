#include "host/session.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/profiler.h"
#include "host/pulvo.h"
#include "kernel/image/version.h"
#include "kernel/protocol/pulvo_words.h"

namespace {
struct Session : testing::Test {
  soc::Chip chip;
  host::Session session{"tests/host/session", chip};

  std::optional<u32> end(u32 wanted) {
    session.image.patches().set('TEnd', wanted);
    session.start();
    return session.run_until_stopped();
  }
  const host::CrashLog& log() { return session.crash_logs.logs.at(0); }

  void sleep_and_wake() {
    session.management.set_host_power_state(KSQ_POWER_SLEEP_UNREACHABLE);
    session.management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
    ASSERT_TRUE(session.run_until(
        [&] { return session.management.power() == KSQ_POWER_SLEEP_UNREACHABLE && chip.core.is_off(); }));
    chip.start(chip::kRamAddress);
    ASSERT_TRUE(session.run_until(session.is_up));
  }
};

TEST_F(Session, StartsTheImageAndReadsItsLog) {
  session.boot();
  EXPECT_EQ(session.management.endpoints(), (std::set<u32>{0, 1, 2, 3, 4}));
  ASSERT_TRUE(session.run_until([&] { return session.syslog.has_line("line 39"); }));
  ASSERT_EQ(session.syslog.lines.size(), 40u);
  EXPECT_EQ(session.syslog.lines[0].text, "line 0");
  EXPECT_NE(session.syslog.lines[0].source.find("session_image.cpp:"), std::string::npos);
}

TEST_F(Session, ProfilesTheImage) {
  const host::Profiler profiler(chip.core, session.image.symbols);
  session.boot();
  session.run_for(2 * soc::kSecond);
  EXPECT_NE(profiler.table().find(" _ksq_power_thread\n"), std::string::npos) << profiler.table();
}

TEST_F(Session, ReadsReportsOfTheImage) {
  session.boot();
  u64 beats = 0;
  for (const char* const when : {"first", "after a sleep, in another buffer"}) {
    SCOPED_TRACE(when);
    session.run_for(10 * soc::kMillisecond);
    ASSERT_TRUE(session.refresh_reports());
    const auto stacks = session.io_reports.channel("KQSTKA").value();
    EXPECT_EQ(stacks.elements.size(), 32u);
    EXPECT_EQ(stacks.elements.back().name, "IRQ");
    EXPECT_EQ(stacks.elements.at(1).name, "main");
    EXPECT_EQ(stacks.elements.back().value, 4096u);
    const auto report = session.io_reports.channel("TBeats").value();
    EXPECT_EQ(report.name, "Beats");
    EXPECT_GT(report.elements.at(0).value, beats + 5);
    beats = report.elements.at(0).value;
    EXPECT_EQ(session.io_reports.channels().size(), 12u);
    sleep_and_wake();
  }
}

TEST_F(Session, GetsACrashLogOfARunningImage) {
  session.boot();
  for (const u32 count : {1, 2}) {
    ASSERT_TRUE(session.request_crash_log()) << count;
    session.crash_logs.clear();
  }
  EXPECT_TRUE(log().damage.empty());
  EXPECT_EQ(log().kind.type, KSQ_CRASH_MESSAGE_LOG);
  EXPECT_EQ(log().message, "Message Log");
  EXPECT_EQ(log().uuid, session.image.uuid);
  const std::string version =
      "Kessa: " + std::to_string(KSQ_VERSION_MAJOR) + '.' + std::to_string(KSQ_VERSION_MINOR);
  EXPECT_EQ(log().version.find(version), 0u) << log().version;
  EXPECT_NE(log().version.find(" - Client: tests/host/session"), std::string::npos) << log().version;
  ASSERT_TRUE(log().thread("power"));
  const auto is_current = [](const host::CrashLog::Thread& thread) {
    return thread.id & CrashLogThread::kCurrentThreadFlag;
  };
  EXPECT_EQ(std::ranges::count_if(log().threads, is_current), 1);
  const auto& messages = log().routes.at(0).messages;
  ASSERT_EQ(messages.size(), 16u);
  EXPECT_EQ(messages.back().payload, KSQ_CRASH_MESSAGE_LOG);
}

TEST_F(Session, CollectsDebugEvents) {
  session.boot();
  session.kdebug.start();
  session.kdebug.set_filter(0x21, 0x03, false);
  session.run_for(10 * soc::kMillisecond);
  session.kdebug.request_new_events();
  session.run_for(soc::kMillisecond);
  const auto& events = session.kdebug.events;
  ASSERT_EQ(events.size(), 5u);
  for (std::size_t i = 1; i < events.size(); ++i) {
    EXPECT_EQ(events[i].id, 0x2102'0000u);
    EXPECT_EQ(events[i].arguments[0], events[i - 1].arguments[0] + 2);
    EXPECT_EQ((events[i].time - events[i - 1].time) / 24'000, 2u);
  }
}

TEST_F(Session, ReadsDebugEventsFromTheCoprocessorsRing) {
  session.image.patches().set('TEnd', 6);
  session.boot();
  session.kdebug.request_ring_address();
  session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(session.kdebug.capacity(), 500u);
  const auto& events = session.kdebug.events;
  ASSERT_GE(events.size(), 100u) << "the coprocessor speaks up when 400 slots are left";
  for (u32 i = 0; i < events.size(); ++i) EXPECT_EQ(events[i].arguments[0], i);
}

TEST_F(Session, ReadsAThreadTrace) {
  session.boot();
  session.run_for(10 * soc::kMillisecond);
  const auto memory = session.variable("trace_words", 4096);
  std::vector<u32> words;
  for (u64 i = 0; i < 1024 && memory.at<u32>(4 * i); ++i) words.push_back(memory.at<u32>(4 * i));
  const auto records = host::read_trace(words);
  std::vector<u64> beats;  // when the main thread stopped running, in milliseconds
  u64 asleep = 0;
  for (const auto& record : records) {
    if (record.context == 1) beats.push_back(record.time / 24'000);
    if (record.context == kLowPowerContext) asleep += record.run_time;
  }
  ASSERT_GE(beats.size(), 9u);
  for (std::size_t i = 1; i < beats.size(); ++i)
    EXPECT_EQ(beats[i], beats[i - 1] + 1) << host::to_text(records);
  EXPECT_GT(asleep, 9 * 23'900u);
}

TEST_F(Session, CanSleepWakeAndRestart) {
  session.boot();
  sleep_and_wake();
  session.management.request_power(KSQ_POWER_OFF);
  ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
  session.boot();
}

// The kernel's services must release the host's memory before each sleep. Otherwise, the 600 report buffers of this
// test would not fit into the address range for them.
TEST_F(Session, CanSleepAnyNumberOfTimes) {
  session.boot();
  const auto free_heap = [&] {
    EXPECT_TRUE(session.refresh_reports());
    return session.io_reports.channel("KQHPFREE").value().elements.at(0).value;
  };
  sleep_and_wake();
  const u64 before = free_heap();
  for (u32 i = 0; i < 600 && !HasFatalFailure(); ++i) sleep_and_wake();
  EXPECT_EQ(free_heap(), before);
}

TEST_F(Session, ReportsWhyAnImageStopped) {
  const struct {
    u32 end, code, reason;
    const char* message;
  } cases[] = {{2, KSQ_STOP_ABORT, KSQ_CRASH_ABORT, "left 7, right 9"},
               {3, KSQ_STOP_ABORT, KSQ_CRASH_ABORT, "no more paper"},
               {4, KSQ_STOP_EXCEPTION, kDataAbort, ""}};
  for (const auto& [wanted, code, reason, message] : cases) {
    soc::Chip chip;
    host::Session session("tests/host/session", chip);
    session.image.patches().set('TEnd', wanted);
    session.start();
    EXPECT_EQ(session.run_until_stopped(), code);
    ASSERT_EQ(session.crash_logs.logs.size(), 1u);
    EXPECT_EQ(session.crash_logs.logs[0].kind.type, reason);
    EXPECT_EQ(session.crash_logs.logs[0].message, message);
    EXPECT_NE(session.describe_stop().find(" at tests/host/session_image.cpp:"), std::string::npos)
        << session.describe_stop();
  }
}

TEST_F(Session, DescribesACrashBeforeTheImageContactsTheHost) {
  EXPECT_EQ(end(7), KSQ_STOP_ABORT);
  EXPECT_TRUE(session.crash_logs.logs.empty());
  EXPECT_NE(session.describe_stop().find("nobody listens"), std::string::npos) << session.describe_stop();
}

TEST_F(Session, DetectsACoreThatCannotStopProperly) {
  const struct {
    u32 end;
    const char* reason;
  } cases[] = {{5, "the core spins: the stack of the interrupt handlers has overflowed"},
               {8, "the image crashed while it was writing a crash log"}};
  for (const auto& [end, reason] : cases) {
    session.image.patches().set('TEnd', end);
    session.start();
    try {
      session.run_for(soc::kSecond);
      ADD_FAILURE() << reason;
    } catch (const host::ImageStopped& stopped) {
      const std::string text = stopped.what();
      EXPECT_EQ(text.substr(0, text.find('\n')), reason);
    }
  }
}

TEST_F(Session, DetectsThatMainReturned) {
  EXPECT_EQ(end(1), KSQ_STOP_MAIN_RETURNED);
  EXPECT_TRUE(session.crash_logs.logs.empty());
  EXPECT_EQ(session.describe_stop().substr(0, 44), "the image stopped with code 2: main returned");
}
}  // namespace
