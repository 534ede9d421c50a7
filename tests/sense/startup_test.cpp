// needs: images/sensefw_wx72 images/sensefw_wx73 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Checks the registers that the sensing firmware sets before it sends its first message, and how it handles the
// always-on processor's messages.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"
#include "sense/platform/links/mbox_tl.h"

namespace {
// The messages with which the always-on processor sets up a link
constexpr u64 kSize = 0x8D'0000'0000'00C0, kAddress = 0x8E'0009'0000'0000, kReads = 0x8A'0000'0008'0000,
              kWrites = 0x8B'0008'0020'0000, kSetUp = 0x88'0000'0000'0000;

TEST(SensingStart, ConfiguresTheChipForEachModel) {
  constexpr u64 kDockChannel = 0x8'0000;
  struct Case {
    const char* image;
    u32 revision;
    u64 offset;  // relative to the first register block that the firmware sets
    u32 before, after;
  };
  for (const Case& c : {Case{"sensefw_wx72", 0, 0x104, 0xFFFF'FFFF, 0xFF00'0348},
                        {"sensefw_wx72", 0, 0x400, 0xFFFF'FFFF, 0xFF23'40FF},
                        {"sensefw_wx72", 0, 0x404, 0xFFFF'FFFF, 0},
                        {"sensefw_wx73", 0, 0x404, 0xFFFF'FFFF, 0x4'0000},
                        {"sensefw_wx73", 0, 0x1'000C, 0, 0x100'0000},
                        {"sensefw_wx74", 0x10, 0x40C, 0, 0xE000},
                        {"sensefw_wx74", 0x0F, 0x40C, 0, 0},
                        {"sensefw_wx75", 0, kDockChannel, 0x100, 0x111},
                        {"sensefw_wx76", 0, kDockChannel, 0x100, 0x111}}) {
    SCOPED_TRACE(std::string(c.image) + " " + std::to_string(c.offset));
    host::SensingMachine machine(c.image);
    machine.session.image.patches().set('SOCR', c.revision);
    soc::RegisterStorage& window =
        c.offset < kDockChannel ? machine.chip.window("always-on block") : machine.dock.event_registers;
    const u64 offset = c.offset % kDockChannel;
    window.set(offset, c.before);
    machine.session.boot();
    EXPECT_EQ(window.get(offset), c.after);
  }
}

// The touch controller and the optical front end start runs of these channels themselves.
TEST(SensingStart, EachResultOfTheChipsCausesAnInterrupt) {
  constexpr u32 kTouchChannel = 2, kOpticalChannel = 4;
  constexpr u64 kTriggered = 1 << 2, kThresholdInterrupt = 1 << 6, kDoneInterrupt = 1 << 8,
                kThreshold = 0xFF'0000, kOneResult = 1 << 16;
  for (const char* const image : {"sensefw_wx72", "sensefw_wx73", "sensefw_wx74"}) {
    host::SensingMachine machine(image);
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return machine.host.devices.contains(kOptical); }));
    for (const u32 channel : {kTouchChannel, kOpticalChannel})
      EXPECT_EQ(machine.sequencer.get(0x100 + 0x80 * channel) &
                    (kTriggered | kThresholdInterrupt | kDoneInterrupt | kThreshold),
                kTriggered | kThresholdInterrupt | kOneResult)
          << image << ", channel " << channel;
  }
}

TEST(SensingStart, SensingCoprocessorIsPoweredOnlyWhileItWorks) {
  constexpr u32 kCoprocessorDomain = 0x100;
  for (const bool retention : {true, false}) {
    SCOPED_TRACE(retention);
    host::SensingMachine machine("sensefw_wx74", {.retention = retention});
    machine.session.start();
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.session.mailbox.transcript.empty(); }));
    EXPECT_TRUE(machine.gates.get(0) & kCoprocessorDomain) << "it has just sent a word";
    // The firmware works at each tick of the watchdog's timer, so the domain is checked between two ticks.
    constexpr soc::Time kBetweenTicks = soc::kSecond + 50 * soc::kMillisecond;
    machine.session.run_for(kBetweenTicks);
    EXPECT_FALSE(machine.gates.get(0) & kCoprocessorDomain);

    // Without retention, the core has lost its state with the domain's power. It must receive the request nevertheless.
    machine.session.crash_logs.request();
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.session.crash_logs.logs.empty(); }));
    const host::CrashLog& log = machine.session.crash_logs.logs[0];
    EXPECT_EQ(log.routes.size(), 2u);
    struct Thread {
      const char* name;
      u32 priority;
      u64 stack;
    };
    for (const Thread& wanted : {Thread{"power", retention ? 0u : 63u, 2048},
                                 {"system", 15, 4096},
                                 {"mbox_incoming_hid", 20, 2048}}) {
      const auto* const thread = log.thread(wanted.name);
      ASSERT_TRUE(thread) << wanted.name;
      EXPECT_EQ(thread->priority, wanted.priority) << wanted.name;
      EXPECT_EQ(thread->stack_size, wanted.stack) << wanted.name;
    }
  }
}

// The links to the always-on processor require their setup messages in a valid order.
TEST(SensingStart, InvalidOrderOfSetupMessagesStopsTheFirmware) {
  struct Case {
    std::vector<u64> words;
    const char* message;  // beginning of the crash message; null: the firmware continues
  };
  for (const Case& c : {Case{{kAddress, kSize, kWrites, kReads, kSetUp}, nullptr},
                        {{kSize, kReads}, "[mbox ll]: mem pool err"},
                        {{kSize, kAddress, kSetUp}, "[mbox ll]: reg msg err"},
                        {{kSize, kAddress, kReads, kReads}, "[mbox ll]: reg msg err"},
                        {{kSize, kAddress, kReads, kWrites, kReads}, "[mbox ll]: bev rdy msg err"},
                        {{kSize, kAddress, kReads, kWrites, kSetUp, kSetUp}, "[mbox ll]: bev tx ne msg err"},
                        {{kSize, 0x8E'0009'0000'0001}, "[mbox ll]: register dflt remote err"},
                        {{kSize, kAddress, 0x8A'00BF'0008'0000}, ""}}) {
    SCOPED_TRACE(c.message ? c.message : "");
    host::SensingMachine machine("sensefw_wx72");
    machine.session.mailbox[32].on_message([&](u64 word) {
      constexpr u64 kGreets = 0xA0'0000'0000'0000, kIsReady = 0xA5'0000'0000'0000;
      constexpr std::size_t kSetUpWords = 4;
      const std::span words(c.words);
      const auto first = words.first(std::min(words.size(), kSetUpWords));
      for (const u64 answer : word == kGreets    ? first
                              : word == kIsReady ? words.subspan(first.size())
                                                 : words.first(0))
        machine.session.mailbox[32].send(answer);
    });
    machine.session.start();
    const auto code = machine.session.run_until_stopped();
    EXPECT_EQ(code.has_value(), c.message != nullptr);
    if (!c.message) continue;
    ASSERT_FALSE(machine.session.crash_logs.logs.empty());
    EXPECT_TRUE(machine.session.crash_logs.logs[0].message.starts_with(c.message))
        << machine.session.crash_logs.logs[0].message;
  }
}

// While the always-on processor starts, it has already read the request for a link, but not answered it yet. If the
// request came again now, the link would be opened twice.
TEST(SensingStart, RequestsALinkAgainOnlyIfTheAnswerIsMissing) {
  host::SensingMachine machine("sensefw_wx74");
  host::Mailbox& mailbox = machine.session.mailbox;
  u32 requests = 0;
  for (const host::LinkEndpoint& link : machine.always_on.links)
    mailbox[link.number].on_message([&](u64) { ++requests; });
  mailbox.enable_reading(false);
  machine.session.start();
  machine.session.run_for(480 * soc::kMillisecond);
  mailbox.enable_reading(true);
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(requests, machine.always_on.links.size());
  machine.session.run_for(2 * soc::kSecond);
  EXPECT_EQ(requests, 2 * machine.always_on.links.size());
}

// A request restarts the set-up, so the rest of the answer to the previous request would be invalid.
TEST(SensingStart, DoesNotRequestALinkAgainWhileTheAnswerArrives) {
  host::SensingMachine machine("sensefw_wx74");
  host::Mailbox& mailbox = machine.session.mailbox;
  u32 requests = 0;
  mailbox[32].on_message([&](u64) { ++requests; });
  machine.session.start();
  machine.session.run_for(600 * soc::kMillisecond);
  mailbox[32].send(kSize);
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(requests, 1u);
  for (const u64 word : {kAddress, kReads, kWrites, kSetUp}) mailbox[32].send(word);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(requests, 2u) << "it has only confirmed that the link is set up";
}

// The image has restarted after it had read only a part of the always-on processor's answer.
TEST(SensingStart, IgnoresUnreadSetupMessagesOfThePreviousRun) {
  for (const char* const image : {"sensefw_wx72", "sensefw_wx74"}) {
    host::SensingMachine machine(image);
    for (const u64 word : {kReads, kSetUp}) machine.session.mailbox[32].send(word);
    EXPECT_NO_THROW(machine.session.boot()) << image;
  }
}

// The image detects that the always-on processor has restarted when it uses the cleared rings. Just before that, it may
// have written an index there.
TEST(SensingStart, AlwaysOnProcessorCanRestartWhileItsMessagesAreRead) {
  constexpr u32 kDetentLinkIndex = 2;
  constexpr u8 kMotionSamples = 4;
  constexpr std::array<std::byte, 44> kMessage{};
  host::SensingMachine machine("sensefw_wx74");
  machine.session.boot();
  machine.session.run_until([&] { return machine.host.devices.contains(kTelurix); });
  for (soc::Time delay = 0; delay < 15 * soc::kMicrosecond; delay += soc::kMicrosecond / 2) {
    for (int i = 0; i < 4; ++i)
      EXPECT_EQ(
          machine.always_on.links[kDetentLinkIndex].send(std::array{PayloadPart(kMessage)}, kDetentInterface),
          RingStatus::written);
    machine.session.run_for(delay);
    machine.always_on.restart();
    ASSERT_NO_THROW(machine.host.set(kTelurix, kMotionSamples, {1}));
    ASSERT_TRUE(machine.session.run_until([&] { return machine.always_on.is_up(); }));
  }
}

// The host can read how many of the always-on processor's messages were dropped, and why. The size is checked before
// the version.
TEST(SensingStart, DroppedMessagesAreCountedByReason) {
  constexpr u8 kTransportCounters = 0x65;
  constexpr u32 kDetentLinkIndex = 2;
  const struct {
    u8 transport_version, size, version, category;  // the messages have a payload of 4 bytes
    SaturatingCounter mbox_tl_stats::*counter;
  } kCases[] = {{2, 4, 2, 0, &mbox_tl_stats::delivered},   {3, 4, 2, 0, &mbox_tl_stats::wrong_versions},
                {2, 5, 2, 0, &mbox_tl_stats::short_ones},  {2, 5, 7, 0, &mbox_tl_stats::short_ones},
                {2, 4, 7, 0, &mbox_tl_stats::wrong_kinds}, {2, 4, 2, 1, &mbox_tl_stats::wrong_classes}};
  host::SensingMachine machine("sensefw_wx72");
  machine.session.boot();
  machine.session.run_until([&] { return machine.host.devices.contains(kOptical); });
  for (const auto& [transport_version, size, version, category, counter] : kCases) {
    std::array<std::byte, 44> message{};
    message[0] = std::byte{transport_version};
    message[16] = std::byte{size};
    message[20] = std::byte{version};
    message[21] = std::byte(category << 4);
    EXPECT_EQ(machine.host.set(kComm, kTransportCounters, {0xAA}).status, IoStatus::ok);
    EXPECT_EQ(
        machine.always_on.links[kDetentLinkIndex].send(std::array{PayloadPart(message)}, kDetentInterface),
        RingStatus::written);
    machine.session.run_for(soc::kMillisecond);
    const auto counters = host::value_at<mbox_tl_stats>(machine.host.get(kComm, kTransportCounters).data,
                                                        kDetentLinkIndex * sizeof(mbox_tl_stats));
    EXPECT_EQ(counters.*counter, 1u) << "transport version " << +transport_version << ", size " << +size
                                     << ", version " << +version << ", category " << +category;
  }
}
}  // namespace
