#include "tests/services/crashes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "common/reader.h"
#include "host/session.h"
#include "kernel/protocol/buffer_word.h"
#include "kernel/protocol/system_endpoints.h"

namespace {
struct Machine {
  explicit Machine(u32 crashing_sections = 0, bool host_provides_buffer = false) {
    session.image.patches().set('TBad', crashing_sections);
    session.image.patches().set('THst', u32{host_provides_buffer});
  }
  void crash(CrashRequest how = kCrash) {
    session.mailbox[32].send(how);
    EXPECT_TRUE(session.run_until_stopped());
  }
  const host::CrashLog& log() { return session.crash_logs.logs.at(0); }

  soc::Chip chip;
  host::Session session{"tests/services/crashes", chip};
};

// Returns the names of the sections that every log of this image should have and this one lacks.
std::vector<std::string> missing_sections(const host::CrashLog& log) {
  const struct {
    const char* name;
    bool is_there;
  } sections[] = {{"message", log.message == "outer, 1"},
                  {"version", log.version.ends_with("tests/services/crashes")},
                  {"time", log.time.has_value()},
                  {"calls", log.calls && log.calls->addresses.size() > 3},
                  {"mailbox", log.routes.size() == 1 && log.routes[0].messages.size() > 8},
                  {"memory map", log.memory_map.size() > 2},
                  {"threads", log.thread("power") && log.thread("ksq_ep_work")},
                  {"last", !log.other_sections.empty() && log.other_sections.back().tag == 'Tlas'}};
  std::vector<std::string> missing;
  for (const auto& [name, is_there] : sections)
    if (!is_there) missing.push_back(name);
  return missing;
}

using Texts = std::vector<std::string>;

TEST(Crashes, NestedCrashesDoNotEndTheLog) {
  for (const CrashRequest how : {kCrash, kCrashInInterrupt}) {
    for (u32 inner = 0; inner <= 3; ++inner) {
      SCOPED_TRACE(testing::Message() << how << ' ' << inner);
      Machine machine(inner);
      machine.session.boot();
      machine.crash(how);
      ASSERT_EQ(machine.session.crash_logs.logs.size(), 1u);
      const auto& log = machine.log();
      const bool is_hopeless = inner == 3;
      EXPECT_EQ(log.damage, is_hopeless ? Texts{"the log was not finished"} : Texts());
      EXPECT_EQ(missing_sections(log), is_hopeless ? Texts{"last"} : Texts());
      EXPECT_EQ(log.kind.type, KSQ_CRASH_ABORT);
      EXPECT_EQ(log.kind.nested, inner > 0);
      EXPECT_EQ(log.nested_type, inner ? kDataAbort : 0u);
      EXPECT_EQ(machine.chip.probe.values(kHook), std::vector<u64>{1});
    }
  }
}

// Lets the core report a bus error some time after the crash. Returns how long it takes until the host has the log.
soc::Time crash_with_bus_error(Machine& machine, soc::Time delay) {
  auto& [chip, session] = machine;
  session.boot();
  session.mailbox[32].send(kCrash);
  EXPECT_TRUE(session.run_until([&] { return !chip.probe.words.empty(); }));
  const soc::Time start = chip.probe.words[0].time;
  chip.core.schedule_after(start + delay - chip.core.now(), [&] { chip.core.raise_serror(); });
  EXPECT_TRUE(session.run_until_stopped());
  const soc::Time end = session.mailbox.transcript.back().time;
  chip.core.run_for(soc::kMillisecond);
  return end - start;
}

TEST(Crashes, AreLoggedEvenIfABusErrorFollows) {
  Machine undisturbed;
  const soc::Time duration = crash_with_bus_error(undisturbed, soc::kMillisecond);
  constexpr u32 kMoments = 100;
  u32 nested = 0;
  for (u32 moment = 0; moment < kMoments; ++moment) {
    SCOPED_TRACE(moment);
    Machine machine;
    crash_with_bus_error(machine, 2 * soc::kMicrosecond + duration * moment / kMoments);
    ASSERT_FALSE(machine.session.crash_logs.logs.empty());
    const auto& log = machine.session.crash_logs.logs.back();
    EXPECT_EQ(log.damage, Texts());
    EXPECT_EQ(log.kind.type, KSQ_CRASH_ABORT);
    EXPECT_LE(missing_sections(log).size(), 1u);
    nested += log.kind.nested;
  }
  EXPECT_EQ(nested, kMoments);
}

struct Section {
  u32 tag, length;
  bool operator==(const Section&) const = default;
};
std::vector<Section> sections_of(std::span<const std::byte> log) {
  Reader reader(log);
  const auto header = reader.read<CrashLogHeader>();
  EXPECT_LE(header.length, log.size());
  std::vector<Section> sections;
  while (reader.remaining() > log.size() - header.length + sizeof header) {
    const auto head = reader.read<CrashLogSection>();
    reader.read_bytes(head.length - sizeof head);
    sections.push_back({head.tag, head.length});
  }
  EXPECT_FALSE(reader.failed());
  return sections;
}

TEST(Crashes, LogsAreTruncatedToTheirBuffer) {
  Machine machine;
  auto& session = machine.session;
  session.boot();
  const auto write_log = [&](u32 size) {
    session.mailbox[32].send(size);
    EXPECT_EQ(session.next(32), size);
    return session.variable("small_buffer", size).bytes;
  };
  for (u32 size : {1024, 1024, 1024}) write_log(size);  // until the message log is full
  u32 complete = 0;
  for (u32 size = kMinCrashBufferSize; size < kMaxSmallBufferSize; size += 44) {
    SCOPED_TRACE(size);
    const auto whole = sections_of(write_log(kMaxSmallBufferSize));
    const auto memory = write_log(size);
    const auto log = host::read_crash_log(memory).value();
    EXPECT_EQ(log.damage, Texts());
    ASSERT_TRUE(log.registers);
    EXPECT_EQ(log.registers->x[2], 3u);
    const auto sections = sections_of(memory);
    for (const Section& section : sections) {
      const auto same = std::ranges::find(whole, section.tag, &Section::tag);
      ASSERT_NE(same, whole.end());
      EXPECT_LE(section.length, same->length);
    }
    EXPECT_EQ(log.kind.truncated, sections != whole);
    complete += !log.kind.truncated;
  }
  EXPECT_GT(complete, 10u);
}

TEST(Crashes, AreLoggedIntoTheHostsBuffer) {
  constexpr u64 kNoAnswer = 0x1234;
  const struct {
    std::optional<u64> first_answer;
    bool is_refused;
  } cases[] = {{{}, false},
               {encode_buffer({chip::kHostRamAddress + 8, 4096}), true},
               {encode_buffer({(u64{1} << 44) - 4096, 4096}), true},
               {chip::kHostRamAddress, true}};  // an answer without a size
  for (const auto& [first_answer, is_refused] : cases) {
    SCOPED_TRACE(first_answer.value_or(0));
    Machine machine(0, true);
    auto& [chip, session] = machine;
    session.mailbox.on_traffic = [&](const host::MailboxTransfer& traffic) {
      if (!traffic.from_host && traffic.endpoint == KSQ_EP_CRASHLOG && first_answer)
        session.mailbox[KSQ_EP_CRASHLOG].send(*first_answer);
    };
    session.boot();
    session.mailbox.on_traffic = {};
    session.crash_logs.request();
    session.run_for(soc::kMillisecond);
    EXPECT_EQ(session.crash_logs.logs.size(), is_refused ? 0u : 1u);

    // The image requests the buffer again after a deep sleep. A message that the host sent earlier does not answer this
    // request.
    session.mailbox[KSQ_EP_CRASHLOG].send(kNoAnswer);
    session.management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
    ASSERT_TRUE(session.run_until([&] { return chip.core.is_off() && !session.is_up(); }));
    session.crash_logs.logs.clear();
    chip.start(chip::kRamAddress);
    ASSERT_TRUE(session.run_until(session.is_up));
    machine.crash();
    ASSERT_EQ(session.crash_logs.logs.size(), 1u);
    EXPECT_EQ(missing_sections(machine.log()), Texts());
  }
}

TEST(Crashes, LogsCanBeRequestedAndClearedInAnyOrder) {
  std::mt19937 random(1);
  Machine machine;
  auto& session = machine.session;
  auto& logs = session.crash_logs.logs;
  session.boot();
  const auto& header = session.crash_logs.buffer().at<CrashLogHeader>();
  for (int i = 0; i < 50; ++i) {
    const auto before = logs.size();
    const bool clears = random() % 2;
    if (clears)
      session.crash_logs.clear();
    else
      session.crash_logs.request();
    session.run_for(soc::kMillisecond);
    EXPECT_EQ(header.magic, clears ? 0 : CrashLogHeader::kMagic);
    ASSERT_EQ(logs.size(), before + !clears);
  }
  session.crash_logs.request_log_and_stop_image();
  EXPECT_EQ(session.run_until_stopped(), KSQ_STOP_FATAL);
  EXPECT_EQ(logs.back().kind.type, KSQ_CRASH_MESSAGE_LOG_STOP);
  for (const auto& log : logs) {
    EXPECT_EQ(log.message, "Message Log");
    EXPECT_EQ(log.damage, Texts());
    EXPECT_FALSE(log.kind.truncated);
  }
}

TEST(Crashes, CrashLogMapsVirtualToCorrectPhysicalAddresses) {
  Machine machine;
  auto& session = machine.session;
  session.boot();
  machine.crash();
  const auto physical = [&](u64 address) {
    for (const CrashMapping& mapping : machine.log().memory_map)
      if (address - mapping.virtual_address < mapping.length)
        return mapping.physical_address + (address - mapping.virtual_address);
    return u64{0};
  };
  for (const char* symbol : {"main", "small_buffer"})
    EXPECT_EQ(physical(session.image.symbols.address(symbol).value()), session.variable(symbol, 1).address);
  for (const auto& thread : machine.log().threads)
    EXPECT_FALSE(session.memory.at(physical(thread.wait_object), 1).bytes.empty() && thread.wait_object);
}
}  // namespace
