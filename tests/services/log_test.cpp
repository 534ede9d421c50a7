#include "tests/services/log.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "host/session.h"
#include "kernel/protocol/system_endpoints.h"
#include "kernel/status.h"

namespace {
constexpr u64 kUnknownCommand = u64{3} << 54;

struct Settings {
  bool shared = false;         // whether the log's ring is in the coprocessor's memory, not in the host's
  u32 platform_mode = 0;       // 4: each idle period suspends the log, as a sleep does
  bool changes_power = false;  // both sides change their power states
};

// A host that reads its log slowly and releases the slots in any order.
struct Machine {
  explicit Machine(const Settings& settings) {
    session.image.patches().set('TShr', u32{settings.shared});
    session.image.patches().set('TPlM', settings.platform_mode);
    session.syslog.acknowledges = false;
    session.syslog.on_line = [this](const host::LogLine& line) { check_line(line); };
    session.management.switches_on = false;
  }

  void run_until(const std::function<bool()>& done) { ASSERT_TRUE(session.run_until(done)); }

  void switch_host(u32 state) {
    session.management.set_host_power_state(state);
    run_until([=, this] { return session.management.host_power_state() == state; });
  }
  void sleep(u32 state) {
    session.management.request_power(state);
    run_until([&] { return chip.core.is_off(); });
    chip.start(chip::kRamAddress);
    run_until([&] { return session.management.power() == KSQ_POWER_ON; });
  }

  std::span<const std::byte> slot(u32 number) const {
    const u64 size = syslog_entry_size(session.syslog.text_size());
    return session.syslog.ring().bytes.subspan(number * size, size);
  }
  void check_line(const host::LogLine& line) {
    const u32 number = session.syslog.unacknowledged.back();
    const auto bytes = slot(number);
    EXPECT_FALSE(in_use.contains(number))
        << "slot " << number << " is used before the host has given it back";
    in_use[number].assign(bytes.begin(), bytes.end());
    if (reads)
      chip.core.schedule_after(random() % (400 * soc::kMicrosecond), [=, this] { acknowledge(number); });
    u32 writer, count;
    if (std::sscanf(line.source.c_str(), "log:%u", &writer) == 1 &&
        std::sscanf(line.text.c_str(), "%u", &count) == 1)
      read[writer].push_back(count);
    else
      EXPECT_EQ(line.text, "syslogd: Unknown command received: 3");
  }
  void acknowledge(u32 number) {
    EXPECT_TRUE(std::ranges::equal(slot(number), in_use[number])) << "slot " << number << " changed";
    in_use.erase(number);
    session.syslog.acknowledge(number);
  }

  // Returns the numbers of the lines that were written successfully, as reported to the writer.
  std::vector<u32> written(u32 writer) const {
    std::vector<u32> numbers;
    u32 number = 0;
    for (const auto& word : chip.probe.words) {
      if (word.offset == number_offset(writer)) number = static_cast<u32>(word.value);
      if (word.offset == status_offset(writer) && word.value == KSQ_ST_OK) numbers.push_back(number);
    }
    return numbers;
  }

  soc::Chip chip;
  host::Session session{"tests/services/log", chip};
  std::mt19937 random{1};
  bool reads = true;
  std::map<u32, std::vector<std::byte>> in_use;
  std::vector<u32> read[kWriters];
};

TEST(Log, LosesNoLineThatWasReportedAsWritten) {
  for (const Settings& settings :
       {Settings{false, 0, false}, {true, 0, false}, {false, 0, true}, {true, 0, true}, {false, 4, true}}) {
    SCOPED_TRACE(testing::Message() << settings.shared << settings.platform_mode << settings.changes_power);
    Machine machine(settings);
    auto& random = machine.random;
    const auto any_sleep = [&] { return random() % 2 ? KSQ_POWER_SLEEP : KSQ_POWER_SLEEP_UNREACHABLE; };
    machine.session.start();
    machine.run_until([&] { return machine.session.management.power() == KSQ_POWER_ON; });
    machine.session.run_for(soc::kMillisecond);
    machine.switch_host(KSQ_POWER_ON);
    for (u32 step = 0; step < 10; ++step) {
      machine.session.run_for(random() % (4 * soc::kMillisecond));
      // The firmware logs that the command is unknown.
      machine.session.mailbox[KSQ_EP_SYSLOG].send(kUnknownCommand);
      if (!settings.changes_power) continue;
      machine.switch_host(any_sleep());
      if (random() % 2) machine.sleep(any_sleep());
      machine.switch_host(KSQ_POWER_ON);
      if (random() % 2) machine.sleep(any_sleep());
    }
    for (u32 writer = 0; writer < kWriters; ++writer) {
      auto read = machine.read[writer], written = machine.written(writer);
      const std::size_t both = std::min(read.size(), written.size());
      EXPECT_GT(both, 10u);
      // Lines that were written but not read are still on their way to the host.
      EXPECT_LE(written.size() - both, machine.session.syslog.entry_count());
      EXPECT_LE(read.size() - both, 1u);  // read, but the writer has not got the status yet
      read.resize(both);
      written.resize(both);
      EXPECT_EQ(read, written);
    }
    EXPECT_GT(machine.chip.probe.values(kDrained).size(), 5u);
  }
}

// The host may have used the ring's memory for something else during its deep sleep.
TEST(Log, RequestsHostMemoryAgainAfterTheHostsDeepSleep) {
  Machine machine({});
  machine.session.start();
  machine.run_until([&] { return machine.session.management.power() == KSQ_POWER_ON; });
  u64 announcements = 0;
  const auto is_announcement = [](const host::MailboxTransfer& traffic) {
    return !traffic.from_host && traffic.endpoint == KSQ_EP_SYSLOG &&
           SyslogNotification{traffic.word}.type == kSyslogBufferLayout;
  };
  const std::initializer_list<u32> kSleeps[] = {
      {}, {KSQ_POWER_SLEEP}, {KSQ_POWER_SLEEP_UNREACHABLE}, {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE}};
  for (const auto& states : kSleeps) {
    for (const u32 state : states) machine.switch_host(state);
    machine.switch_host(KSQ_POWER_ON);
    announcements += states.size() == 0 || resets_session(*std::prev(states.end()));
    EXPECT_EQ(std::ranges::count_if(machine.session.mailbox.transcript, is_announcement), announcements);
  }
}

TEST(Log, DoesNotWaitForAHostThatHasStoppedTheEndpoint) {
  Machine machine({});
  host::ManagementProtocol& management = machine.session.management;
  machine.session.start();
  machine.run_until([&] { return management.power() == KSQ_POWER_ON; });
  machine.reads = false;
  machine.switch_host(KSQ_POWER_ON);
  machine.session.run_for(2 * soc::kMillisecond);  // now the ring is full, and a thread waits for space
  management.stop(KSQ_EP_SYSLOG);
  machine.switch_host(KSQ_POWER_SLEEP);

  machine.in_use.clear();
  machine.reads = true;
  management.start(KSQ_EP_SYSLOG);
  machine.switch_host(KSQ_POWER_ON);
  const std::size_t before = machine.read[kSlowThread].size();
  machine.session.run_for(5 * soc::kMillisecond);
  EXPECT_GT(machine.read[kSlowThread].size(), before + 5);
}

// When the host stops the endpoint, it discards the notifications about the lines that it has not read.
TEST(Log, ContinuesAfterTheHostRestartsTheEndpoint) {
  Machine machine({});
  machine.session.management.switches_on = true;
  machine.reads = false;
  machine.session.boot();
  machine.session.run_for(2 * soc::kMillisecond);  // now the ring is full, and a thread waits for space
  machine.session.management.stop(KSQ_EP_SYSLOG);
  machine.session.run_for(soc::kMillisecond);

  machine.in_use.clear();
  machine.reads = true;
  machine.session.management.start(KSQ_EP_SYSLOG);
  machine.session.run_for(5 * soc::kMillisecond);
  EXPECT_GT(machine.read[kSlowThread].size(), 10u);
  machine.switch_host(KSQ_POWER_SLEEP);
}

TEST(Log, DoesNotDelayTheSleepOfAHostThatRestartsTheEndpoint) {
  Machine machine({});
  host::ManagementProtocol& management = machine.session.management;
  management.switches_on = true;
  machine.reads = false;
  machine.session.boot();
  machine.run_until([&] { return !machine.in_use.empty(); });
  management.set_host_power_state(KSQ_POWER_SLEEP);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(management.host_power_state(), KSQ_POWER_ON) << "the host has not read all lines yet";
  const std::size_t unread = machine.in_use.size(), before = machine.session.syslog.lines.size();
  machine.in_use.clear();
  machine.reads = true;
  management.stop(KSQ_EP_SYSLOG);
  management.start(KSQ_EP_SYSLOG);
  machine.run_until([&] { return management.host_power_state() == KSQ_POWER_SLEEP; });
  EXPECT_EQ(machine.session.syslog.lines.size(), before + unread);
}

// The image still repeats notifications, because its outbox is full.
TEST(Log, AllowsADeepSleepDirectlyAfterARestartOfTheEndpoint) {
  Machine machine({});
  host::ManagementProtocol& management = machine.session.management;
  management.switches_on = true;
  machine.reads = false;
  machine.session.boot();
  machine.session.run_for(2 * soc::kMillisecond);  // now the ring is full
  machine.session.mailbox.enable_reading(false);
  for (u32 i = 0; i < 55; ++i) {  // the answers leave little room for notifications
    management.echo(i);
    machine.session.run_for(100 * soc::kMicrosecond);
  }
  management.stop(KSQ_EP_SYSLOG);
  machine.session.run_for(soc::kMillisecond);
  machine.in_use.clear();
  management.start(KSQ_EP_SYSLOG);
  machine.session.run_for(soc::kMillisecond);
  management.stop(KSQ_EP_SYSLOG);
  management.set_host_power_state(KSQ_POWER_SLEEP_UNREACHABLE);
  machine.session.run_for(soc::kMillisecond);
  machine.session.mailbox.enable_reading(true);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(management.host_power_state(), KSQ_POWER_SLEEP_UNREACHABLE);
}

// An interrupt handler may write a line directly after the restart, before the image repeats its notifications. The host
// may also start the endpoint while the image notifies it of the lines that were written during its sleep.
TEST(Log, NotifiesARestartedHostOnceOfEachLine) {
  Machine machine({});
  host::Session& session = machine.session;
  std::vector<std::string> lines;
  session.syslog.acknowledges = true;
  session.syslog.on_line = [&](const host::LogLine& line) { lines.push_back(line.source + " " + line.text); };
  session.management.switches_on = true;
  session.boot();
  for (u32 restart = 0; restart < 800; ++restart) {
    const bool sleeps = restart % 2;
    if (sleeps) machine.switch_host(KSQ_POWER_SLEEP);
    session.run_for(soc::kMicrosecond * (50 + machine.random() % 70));
    session.management.stop(KSQ_EP_SYSLOG);
    session.run_for(20 * soc::kMicrosecond);
    if (sleeps) {
      session.management.set_host_power_state(KSQ_POWER_ON);
      session.run_for(machine.random() % (4 * soc::kMicrosecond));
    }
    session.management.start(KSQ_EP_SYSLOG);
  }
  EXPECT_GT(lines.size(), 400u);
  std::ranges::sort(lines);
  const auto doubled = std::ranges::adjacent_find(lines);
  EXPECT_TRUE(doubled == lines.end()) << *doubled;
}

TEST(Log, ContinuesAfterTheHostRevertsItsSleepAtOnce) {
  Machine machine({});
  machine.session.management.switches_on = true;
  machine.session.boot();
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON})
    machine.session.management.set_host_power_state(state);
  machine.session.run_for(5 * soc::kMillisecond);
  const std::size_t before = machine.read[kSlowThread].size();
  machine.session.run_for(5 * soc::kMillisecond);
  EXPECT_GT(machine.read[kSlowThread].size(), before + 5);
}

TEST(Log, ContinuesAfterTheHostCorruptsTheLogBuffer) {
  for (const std::byte written : {std::byte{0xFF}, std::byte{0}}) {
    Machine machine({});
    host::Syslog& syslog = machine.session.syslog;
    syslog.acknowledges = true;
    syslog.on_line = [&](const host::LogLine&) { std::ranges::fill(syslog.ring().bytes, written); };
    machine.session.management.switches_on = true;
    machine.session.boot();
    machine.session.run_for(10 * soc::kMillisecond);
    for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_ON}) machine.switch_host(state);
    const std::size_t lines = syslog.lines.size();
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_GT(syslog.lines.size(), lines + 5);
  }
}

TEST(Log, IgnoresInvalidAnswersFromTheHost) {
  Machine machine({});
  machine.reads = false;
  auto& syslog = machine.session.mailbox[KSQ_EP_SYSLOG];
  machine.session.mailbox.on_traffic = [&](const host::MailboxTransfer& traffic) {
    const bool asks = !traffic.from_host && traffic.endpoint == KSQ_EP_SYSLOG && traffic.word >> 52 == 1;
    if (!asks) return;
    for (const u64 address : {u64{0}, chip::kHostRamAddress + 8, (u64{1} << 44) - 4096}) syslog.send(address);
  };
  machine.session.management.switches_on = true;
  machine.session.boot();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.in_use.size() == 15; }));
  machine.session.mailbox.on_traffic = {};
  machine.session.run_for(soc::kMillisecond);

  const auto last = machine.session.syslog.unacknowledged.back();
  for (const u32 slot : {(last + 1) % 16, 16u, 200u, ~0u}) machine.session.syslog.acknowledge(slot);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.in_use.size(), 15u);
  machine.acknowledge(machine.session.syslog.unacknowledged.front());
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.in_use.size(), 15u) << "the slot was given back and used again";
}
}  // namespace
