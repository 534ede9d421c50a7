// needs: images/tests/services/activity
#include <gtest/gtest.h>

#include "kernel/protocol/buffer_word.h"
#include "kernel/protocol/pulvo_words.h"
#include "kernel/protocol/system_endpoints.h"
#include "tests/services/activity_machine.h"

namespace {
struct Machine : ActivityMachine {
  host::ReportChannel::Element element(const char* channel, const char* name) const {
    const auto elements = session.io_reports.channel(channel).value().elements;
    const auto found = std::ranges::find(elements, name, &host::ReportChannel::Element::name);
    if (found == elements.end()) throw std::out_of_range(name);
    return *found;
  }
  u64 value(const char* channel) const { return session.io_reports.channel(channel)->elements.at(0).value; }
};

u64 time_in(const std::vector<Interval>& intervals, u32 context, u64 until) {
  u64 sum = 0;
  for (const Interval& interval : intervals)
    if (interval.context == context && interval.start < until)
      sum += std::min(interval.end, until) - interval.start;
  return sum / 24;
}

TEST(Reports, ContainTheRunTimeOfEveryContext) {
  Machine machine;
  machine.session.boot();
  machine.session.run_for(20 * soc::kMillisecond);
  const u64 asked = ticks(machine.chip.core.now());
  ASSERT_TRUE(machine.session.refresh_reports());
  const u64 answered = ticks(machine.chip.core.now());
  machine.session.run_for(soc::kMillisecond);  // until the trace contains everything up to the report
  const auto trace = contexts(machine.trace());
  const auto elements = machine.session.io_reports.channel("KQThExTt")->elements;
  u64 sum = 0;
  for (u32 i = 0; i < elements.size(); ++i) {
    SCOPED_TRACE(elements[i].name);
    const u32 special[] = {kLowPowerContext, kExceptionContext, kInterruptContext};
    const u32 context = i < elements.size() - 3 ? i : special[i + 3 - elements.size()];
    const u64 spent = time_in(trace, context, asked);
    EXPECT_GE(elements[i].value + 1, spent);
    EXPECT_LE(elements[i].value, time_in(trace, context, answered) + 1);
    sum += elements[i].value;
  }
  EXPECT_NEAR(sum, (answered - trace.front().start) / 24, (answered - asked) / 24 + 10);
}

// While the host holds the power, the thread that has blocked last waits for interrupts.
TEST(Reports, DoNotChargeWaitsToThreadsWhileThePowerIsHeld) {
  Machine machine;
  machine.session.boot();
  machine.session.management.hold_power();
  const auto measure = [&] {
    machine.session.run_for(20 * soc::kMillisecond);
    EXPECT_TRUE(machine.session.refresh_reports());
    return machine.element("KQThExTt", "worker b").value;
  };
  const auto pieces = [&] { return machine.chip.probe.values(kMasked).size() / 2; };
  const u64 time = measure(), done = pieces();
  constexpr u64 kPiece = kWorkTime + kMaskedTime;
  EXPECT_NEAR(measure() - time, (pieces() - done) * kPiece, kPiece);
}

TEST(Reports, ShowHowLongEachThreadMaskedInterrupts) {
  Machine machine;
  machine.session.boot();
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_TRUE(machine.session.refresh_reports());  // starts the measurement
  const u64 before = machine.element("KQThPDTt", "worker b").value;
  const std::size_t sections = machine.chip.probe.values(kMasked).size() / 2;
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_TRUE(machine.session.refresh_reports());
  const u64 expected = (machine.chip.probe.values(kMasked).size() / 2 - sections) * kMaskedTime;
  EXPECT_GT(expected, 10 * kMaskedTime);
  EXPECT_NEAR(machine.element("KQThPDTt", "worker b").value - before, expected, kMaskedTime);
  const u64 handlers = machine.element("KQThPDTt", "IRQ").value;
  EXPECT_GT(handlers, 0u);
  EXPECT_NEAR(handlers, machine.element("KQThExTt", "IRQ").value, 5) << "they run with interrupts masked";
}

TEST(Reports, ContainStackAndHeapUsage) {
  Machine machine;
  auto& session = machine.session;
  session.boot();
  session.run_for(soc::kMillisecond);
  ASSERT_TRUE(machine.session.refresh_reports());
  for (const auto& [name, size] : {std::pair{"worker b", kStackSize}, {"IRQ", 4096u}, {"power", 64u << 10}}) {
    EXPECT_EQ(machine.element("KQSTKA", name).value, size);
    EXPECT_LT(machine.element("KQSTKU", name).value, size);
  }
  EXPECT_NEAR(machine.element("KQSTKU", "worker b").value, kStackUse + 200, 200);

  const u64 free = machine.value("KQHPFREE");
  constexpr u64 kBytes = 10'000;
  session.mailbox[32].send(kBytes);
  session.next(32);
  ASSERT_TRUE(machine.session.refresh_reports());
  EXPECT_NEAR(free - machine.value("KQHPFREE"), kBytes, 32);
  EXPECT_GT(machine.value("KQHPALL"), free);
}

TEST(Reports, ContainTheDutyCycleOfTheCore) {
  Machine machine;
  machine.session.boot();
  // The time, in microseconds, that does not count as "OFF" although the core waited for interrupts: during the start,
  // and while the host holds the power.
  const auto powered_waits = [&] {
    return machine.session.io_reports.channel("KQThExTt")->elements[29].value -
           machine.element("KQOnOfft", "OFF").value;
  };
  ASSERT_TRUE(machine.session.refresh_reports());
  const u64 powered_waits_at_start = powered_waits();
  for (const bool held : {false, true}) {
    if (held) machine.session.management.hold_power();
    machine.session.run_for(20 * soc::kMillisecond);
    ASSERT_TRUE(machine.session.refresh_reports());
    const auto off = machine.element("KQOnOfft", "OFF"), on = machine.element("KQOnOfft", "ON");
    EXPECT_NEAR(machine.value("KQDutyCl"), on.value * 100 / (on.value + off.value), 1);
    if (!held) EXPECT_NEAR(powered_waits(), powered_waits_at_start, 2);
    EXPECT_EQ(machine.value("KQSlpCnt"), off.second);
    EXPECT_EQ(machine.value("KQWakCnt"), 0u) << "the core keeps its state";
  }
}

TEST(Reports, DoNotOverflowTheirBufferIfTheHostCorruptsIt) {
  Machine machine;
  auto& session = machine.session;
  const host::Buffer report = session.memory.allocate(4096);
  auto& endpoint = session.mailbox[KSQ_EP_REPORT];
  endpoint.on_message([&](u64 word) {
    if (BufferDescriptorWord{word}.type == kBufferSizeInPages)
      endpoint.send(encode_buffer({report.address, 4096}));
    if (word != kIoReportChannelAddedMessage) return;
    for (u64 at = sizeof(IoReportHeader); at + sizeof(IoReportChannel) < 4096; at += 8)
      if (report.at<u32>(at + offsetof(IoReportChannel, kind)) == kIoReportArray)
        report.at<u32>(at + offsetof(IoReportChannel, kind)) = kIoReportState;
    endpoint.send(word);
  });
  // The image reports the times of 96 threads as array elements. In the format that the host writes over this one
  // (states, which are larger), the times would not fit into the buffer.
  session.image.patches().set('TRep', 96);
  session.boot();
  session.run_for(soc::kMillisecond);
}

// The image must start even if the host's buffer for reports is too small or misaligned, also after a deep sleep. After
// another one, the host offers a buffer with enough space for all channels.
TEST(Reports, FitIntoTheHostsBuffer) {
  constexpr u64 kAddress = chip::kHostRamAddress, kEnough = 16 << 10;
  const struct {
    SharedBuffer offer;
    u32 threads;
    u64 channels;
  } cases[] = {{{kAddress, 4096}, 32, 11},
               {{kAddress, 4096}, 64, 9},  // the two channels with thread times do not fit into the buffer
               {{kAddress, 0}, 32, 0},
               {{kAddress + 8, 4096}, 32, 0}};
  for (const auto& [first_offer, threads, channels] : cases) {
    SCOPED_TRACE(testing::Message() << first_offer.size << " bytes for " << threads << " threads");
    Machine machine;
    auto& [chip, session] = machine;
    const auto report = session.memory.allocate(kEnough).bytes;
    SharedBuffer offer = first_offer;
    auto& endpoint = session.mailbox[KSQ_EP_REPORT];
    endpoint.on_message([&](u64 word) {
      if (word == kIoReportChannelAddedMessage) endpoint.send(word);
      if (BufferDescriptorWord{word}.type == kBufferSizeInPages) endpoint.send(encode_buffer(offer));
    });
    session.image.patches().set('TRep', threads);
    const auto check_channels = [&](u64 expected) {
      const auto read = host::read_report(report);
      EXPECT_EQ(read.size(), expected);
      for (const auto& channel : read)
        EXPECT_EQ(channel.has_new_names, channel.kind != kIoReportSimple) << channel.id;
    };
    const auto sleep = [&] {
      session.management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
      EXPECT_TRUE(session.run_until([&] { return chip.core.is_off() && !session.is_up(); }));
      std::ranges::fill(report, std::byte{0});
      chip.start(chip::kRamAddress);
      EXPECT_TRUE(session.run_until(session.is_up));
    };
    session.boot();
    check_channels(channels);

    endpoint.send(encode_buffer({kAddress + kEnough, 4096}));  // the image has not requested this buffer
    sleep();
    check_channels(channels);

    offer = {kAddress, kEnough};
    sleep();
    check_channels(11);
  }
}

// While the image is quiesced, its threads continue to run, but there is no buffer for reports.
TEST(Reports, ContainChannelsAddedWhileTheImageWasQuiesced) {
  Machine machine;
  host::Session& session = machine.session;
  session.boot();
  session.management.request_power(KSQ_POWER_QUIESCED);
  ASSERT_TRUE(session.run_until([&] { return session.management.power() == KSQ_POWER_QUIESCED; }));
  session.mailbox[32].send(kAddChannel);
  session.run_for(soc::kMillisecond);
  session.management.request_power(KSQ_POWER_ON);
  ASSERT_TRUE(session.run_until(session.is_up));
  EXPECT_TRUE(session.io_reports.channel("TChannel"));
}

// The host does not answer when the image adds a report channel. The image cannot detect that no answer will come.
TEST(Reports, DoNotBlockTheFirmwareIfTheHostDoesNotAnswer) {
  for (const u32 state : {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE}) {
    SCOPED_TRACE(state);
    Machine machine;
    auto& [chip, session] = machine;
    session.boot();
    auto& endpoint = session.mailbox[KSQ_EP_REPORT];
    u32 answers = 0;
    endpoint.on_message([&](u64 word) {
      if (word == kIoReportChannelAddedMessage && answers) endpoint.send(word), --answers;
      if (BufferDescriptorWord{word}.type == kBufferSizeInPages)
        endpoint.send(encode_buffer({chip::kHostRamAddress + 0x100'0000, 256 << 10}));
    });
    session.mailbox[32].send(kAddChannel);
    session.run_for(soc::kMillisecond);
    session.management.echo(1);
    ASSERT_TRUE(session.run_until([&] { return session.management.last_echo() == 1; }));
    EXPECT_FALSE(session.mailbox[32].has_message());

    answers = 12;  // from now on, the host answers when the image adds its channels again after the sleep
    session.management.request_power(state);
    ASSERT_TRUE(session.run_until([&] { return chip.core.is_off(); }));
    chip.start(chip::kRamAddress);
    ASSERT_TRUE(session.run_until(session.is_up));
    EXPECT_EQ(session.next(32), kAddChannel);
  }
}
}  // namespace
