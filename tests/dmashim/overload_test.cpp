// needs: images/dmashimfw
// More requests than the firmware can queue, or more answers than the host reads.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/dmashim/machine.h"

namespace {
struct Overload : testing::Test {
  Overload() {
    machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
    stream.configure(kFifo);
  }

  Machine machine;
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  host::ShimStream& stream = machine.driver.endpoint(kMca0);
};

TEST_F(Overload, ExcessBuffersAreRefusedUntilTheHostReadsAnswers) {
  constexpr u32 kSize = 1000;  // large enough that no buffer is complete before the first refusal
  const Memory memory = machine.allocate({{0, kSize}});
  std::vector<u32> tags;
  for (u32 i = 0; i < 31; ++i) tags.push_back(stream.enqueue(memory.buffer));
  const auto expect_refusal = [&] {
    try {
      stream.enqueue(memory.buffer);
      FAIL() << "accepted";
    } catch (const host::ShimError& refusal) {
      EXPECT_EQ(refusal.error, kNoFreeBuffer);
    }
  };
  expect_refusal();
  for (const u32 tag : tags) EXPECT_EQ(stream.wait(tag).bytes, kSize);
  expect_refusal();
  stream.wait(stream.enqueue(memory.buffer, true));
  stream.wait(stream.enqueue(memory.buffer));
  EXPECT_EQ(peripheral.transmitted.size(), 33 * kSize);
}

TEST_F(Overload, AHostThatDoesNotReadLosesNoAnswer) {
  constexpr u32 kPings = 120, kBuffers = 20;  // the outbox holds 64 answers, and as many requests can wait
  Bytes sent;
  for (u32 i = 0; i < kBuffers; ++i) {
    const Memory memory = machine.allocate({{i, 1000}});
    for (const u8 byte : memory.content()) sent.push_back(byte);
    stream.enqueue(memory.buffer);
  }
  host::Mailbox& mailbox = machine.session.mailbox;
  const std::size_t start = mailbox.transcript.size();
  mailbox.enable_reading(false);
  for (u32 tag = 1; tag <= kPings; ++tag) {
    mailbox[kShimMailboxEndpoint].send(host_message(kMca0, tag, kPing).word);
    if (tag == kPings / 2) machine.session.run_for(soc::kMillisecond);
  }
  const soc::Time busy = machine.chip.core.busy();
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(peripheral.transmitted, sent);
  EXPECT_EQ(peripheral.gaps, 0u);
  EXPECT_LT(machine.chip.core.busy() - busy, 5 * soc::kMillisecond);

  mailbox.enable_reading(true);
  machine.session.run_for(soc::kMillisecond);
  u32 pings = 0, buffers = 0;
  for (std::size_t i = start; i < mailbox.transcript.size(); ++i) {
    const HostMessage message{mailbox.transcript[i].word};
    if (mailbox.transcript[i].from_host || mailbox.transcript[i].endpoint != kShimMailboxEndpoint) continue;
    if (message.opcode == kComplete)
      EXPECT_EQ(message.tag, ++buffers);
    else
      EXPECT_EQ(message.tag, ++pings);
  }
  EXPECT_EQ(buffers, kBuffers);
  EXPECT_EQ(pings, kPings);
}

// While the host has stopped the endpoint, the peripheral must still get its data.
TEST_F(Overload, AHostThatStopsTheEndpointLosesNothing) {
  constexpr u32 kBuffers = 20, kSize = 1000;
  Bytes sent;
  std::vector<u32> tags;
  for (u32 i = 0; i < kBuffers; ++i) {
    const Memory memory = machine.allocate({{i, kSize}});
    for (const u8 byte : memory.content()) sent.push_back(byte);
    tags.push_back(stream.enqueue(memory.buffer));
  }
  host::ManagementProtocol& management = machine.session.management;
  management.stop(kShimMailboxEndpoint);
  machine.session.run_for(40 * soc::kMillisecond);
  EXPECT_FALSE(stream.is_complete(tags[0]));
  management.start(kShimMailboxEndpoint);
  stream.wait(tags[0]);
  management.request_power(KSQ_POWER_QUIESCED);
  machine.session.run_for(300 * soc::kMillisecond);
  EXPECT_EQ(peripheral.transmitted, sent);
  EXPECT_EQ(peripheral.gaps, 0u);
  EXPECT_FALSE(stream.is_complete(tags.back()));
  management.request_power(KSQ_POWER_ON);
  for (const u32 tag : tags) EXPECT_EQ(stream.wait(tag).bytes, kSize);
}

// The core naps while the outbox is full, and has to set up its mailboxes after each nap.
TEST(FullOutbox, LosesNoAnswersWhileTheCoreNaps) {
  constexpr u32 kPings = 100;
  for (const bool retention : {true, false}) {
    SCOPED_TRACE(retention);
    host::ShimMachine machine("dmashimfw", {.retention = retention});
    machine.session.boot();
    machine.driver.send_configuration(host::ShimDriver::create_configuration({{kMca, 1}}));
    machine.driver.share_memory();
    machine.session.mailbox.transcript.clear();
    host::Mailbox& mailbox = machine.session.mailbox;
    mailbox.enable_reading(false);
    for (u32 tag = 1; tag <= kPings; ++tag) {
      mailbox[kShimMailboxEndpoint].send(host_message(kMca0, tag, kPing).word);
      machine.session.run_for(20 * soc::kMicrosecond);
    }
    for (const auto wake :
         {&host::ManagementProtocol::hold_power, &host::ManagementProtocol::release_power}) {
      (machine.session.management.*wake)();
      machine.session.run_for(soc::kMillisecond);
    }
    mailbox.enable_reading(true);
    machine.session.run_for(soc::kMillisecond);
    const auto answers = std::ranges::count_if(mailbox.transcript, [](const host::MailboxTransfer& word) {
      return !word.from_host && word.endpoint == kShimMailboxEndpoint;
    });
    EXPECT_EQ(answers, kPings);
  }
}
}  // namespace
