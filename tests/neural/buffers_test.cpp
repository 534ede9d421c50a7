#include "tests/neural/buffers.h"

#include <gtest/gtest.h>

#include "host/neural/machine.h"

namespace {
struct NeuralBuffers : testing::Test {
  NeuralBuffers() {
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);
  }
  host::Buffer provide_buffer(u32 pool, u32 tag) {
    const host::Buffer plane = machine.session.memory.allocate(kCapacity);
    host.provide_buffer(pool, plane, tag);
    machine.session.run_for(soc::kMillisecond / 10);
    return plane;
  }
  host::NeuralMachine machine{"tests/neural/buffers"};
  host::NeuralHost& host = machine.host;
};

TEST_F(NeuralBuffers, AreReturnedAfterUse) {
  for (u32 tag = 1; tag <= 4; ++tag)
    for (u32 i = 0; i < 100; ++i) {
      host.returned_buffers.clear();
      const host::Buffer plane = provide_buffer(kPool, tag);
      ASSERT_EQ(host.returned_buffers.size(), 1u);
      const auto& [argument, message] = host.returned_buffers[0];
      EXPECT_EQ(argument, kReturnedBufferArgument);
      EXPECT_EQ(message.kind, BufferMessage::kReturned);
      EXPECT_EQ(message.buffers[0].addresses[0], plane.address);
      EXPECT_EQ(message.buffers[0].tag, tag);
      EXPECT_EQ(plane.at<u64>(), tag);
      machine.session.memory.release(plane);
    }
}

// The buffers name an unknown pool, invalid memory, or too many planes.
TEST_F(NeuralBuffers, AreReturnedImmediatelyIfInvalid) {
  provide_buffer(3, 1);
  provide_buffer(1000, 2);
  host.provide_buffer(kPool, {.address = 0x4000, .bytes = {}}, 3);
  BufferMessage message{};
  message.count = ~u64{0};
  message.buffers[0] = {.addresses = {host.allocations.begin()->first}, .planes = 1, .pool = kPool, .tag = 4};
  message.buffers[1] = {.addresses = {}, .planes = 5, .pool = kPool, .tag = 5};
  host.provide_buffers(message);
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(host.returned_buffers.size(), 4u);
  for (u32 i = 0; i < 4; ++i) EXPECT_EQ(host.returned_buffers[i].message.buffers[0].tag, i + 1);
}

// The host lends more buffers than there are messages to return them. The firmware returns the remaining buffers when
// the host reads its messages.
TEST_F(NeuralBuffers, AreAllReturnedToASlowHost) {
  constexpr u32 kLent = 110;
  host.set_event_reading_suspended(true);
  for (u32 tag = 0; tag < kLent; ++tag) provide_buffer(3, tag);
  EXPECT_TRUE(host.returned_buffers.empty());
  host.set_event_reading_suspended(false);
  machine.session.run_for(100 * soc::kMillisecond);
  ASSERT_EQ(host.returned_buffers.size(), kLent);
  for (u32 tag = 0; tag < kLent; ++tag) EXPECT_EQ(host.returned_buffers[tag].message.buffers[0].tag, tag);
}

// The firmware gets no memory for the messages with which it returns buffers. It must still accept the host's buffers,
// since the channel that delivers them would soon be full otherwise.
TEST(LowNeuralMemory, DoesNotPreventTheHostFromLendingBuffers) {
  host::NeuralMachine machine("tests/neural/buffers");
  machine.host.allocatable_bytes =
      768 * 128;  // in bytes; enough for log texts, but not for messages about buffers
  machine.session.boot();
  machine.session.run_for(soc::kMillisecond);
  const host::Buffer plane = machine.session.memory.allocate(kCapacity);
  for (u32 tag = 0; tag < 200; ++tag) {
    machine.host.provide_buffer(3, plane, tag);
    machine.session.run_for(soc::kMillisecond / 10);
  }
}

TEST_F(NeuralBuffers, OfTheSameGroupAreReturnedInOneMessage) {
  host::Buffer planes[kExchanged];
  for (u32 round = 0; round < 10; ++round) {
    host.returned_buffers.clear();
    for (u32 i = 0; i < kExchanged; ++i) planes[i] = provide_buffer(kPool, kFirstExchangedTag + i);
    machine.session.run_for((kExchanged - 1) * kPause * soc::kMicrosecond);
    EXPECT_TRUE(host.returned_buffers.empty());
    machine.session.run_for(kPause * soc::kMicrosecond);
    ASSERT_EQ(host.returned_buffers.size(), 1u);
    const auto& [argument, message] = host.returned_buffers[0];
    EXPECT_EQ(argument, kDeliveredBuffersArgument | kPin);
    EXPECT_EQ(message.kind, BufferMessage::kExchanged);
    ASSERT_EQ(message.count, kExchanged);
    EXPECT_EQ(message.payload_length, 3u);
    for (u32 i = 0; i < kExchanged; ++i) {
      EXPECT_EQ(message.buffers[i].addresses[0], planes[i].address);
      EXPECT_EQ(message.buffers[i].sizes[0], sizeof(u64));
      EXPECT_EQ(planes[i].at<u64>(), kFirstExchangedTag + i);
    }
  }
}

TEST_F(NeuralBuffers, AreReturnedWithEachOfTheirGroups) {
  const auto expect_returned = [&](u64 argument, std::vector<u64> addresses) {
    ASSERT_FALSE(host.returned_buffers.empty());
    const auto [returned_argument, message] = host.returned_buffers.front();
    host.returned_buffers.erase(host.returned_buffers.begin());
    EXPECT_EQ(returned_argument, argument);
    ASSERT_EQ(message.count, addresses.size());
    for (u64 i = 0; i < addresses.size(); ++i) EXPECT_EQ(message.buffers[i].addresses[0], addresses[i]);
  };
  const u64 kept = provide_buffer(kSeparatePool, kKeptTag).address;
  const host::Buffer plane = provide_buffer(kSeparatePool, kTwoGroupsTag);
  expect_returned(kDeliveredBuffersArgument | (kPin + 1), {plane.address});
  // The other group still waits for the kept buffer, even if the host lends the same memory again.
  for (const u32 tag : {kUnusedTag, kReleasesKeptTag}) {
    EXPECT_TRUE(host.returned_buffers.empty());
    host.provide_buffer(kSeparatePool, plane, tag);
    machine.session.run_for(soc::kMillisecond);
    if (tag == kReleasesKeptTag) expect_returned(kDeliveredBuffersArgument | kPin, {kept, plane.address});
    expect_returned(kReturnedBufferArgument, {plane.address});
  }
}

TEST_F(NeuralBuffers, AreReturnedOnceAfterOverlappingGroups) {
  for (u32 i = 0; i < 2; ++i) provide_buffer(kPool, kOverlappingGroupsTag);
  ASSERT_EQ(host.returned_buffers.size(), 2u);
  for (u32 i = 0; i < 2; ++i)
    EXPECT_EQ(host.returned_buffers[i].argument, kDeliveredBuffersArgument | (kPin + i));
}

TEST_F(NeuralBuffers, HostCanLendBuffersWhileTheFirmwareReturnsOthers) {
  for (u32 tag = 0; tag < kBuffers; ++tag) provide_buffer(kPool, kFirstExchangedTag + tag);
  const auto previous_handler = machine.platform.on_doorbells;
  machine.platform.on_doorbells = [&, previous_handler](u32 rung) {
    previous_handler(rung);
    if (!(rung >> kBuffersToHostChannel & 1)) return;
    machine.platform.on_doorbells = previous_handler;
    for (u32 tag = 0; tag < kExchanged; ++tag)
      host.provide_buffer(kPool, machine.session.memory.allocate(kCapacity), kFirstExchangedTag + tag);
  };
  machine.session.run_for(kExchanged * kPause * soc::kMicrosecond + soc::kMillisecond);
  // This is the message about the exchanged buffers. If the firmware had refused a buffer, it would have returned that
  // one in a second message.
  EXPECT_EQ(host.returned_buffers.size(), 1u);
}

TEST_F(NeuralBuffers, RecycledBuffersAreEmptyForTheirNextUser) {
  provide_buffer(kPool, kDeliveredTag);
  ASSERT_EQ(host.returned_buffers.size(), 2u);
  EXPECT_EQ(host.returned_buffers[0].message.kind, BufferMessage::kDelivered);
  EXPECT_EQ(host.returned_buffers[0].message.payload[0], kDeliveredTag);
  EXPECT_EQ(host.returned_buffers[1].message.kind, BufferMessage::kReturned);
  provide_buffer(kPool, kRecycledTag);
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(host.returned_buffers.size(), 3u);
  // The next user finds the recycled buffer empty.
  const BufferMessage& next = host.returned_buffers[2].message;
  EXPECT_EQ(next.kind, BufferMessage::kDelivered);
  EXPECT_EQ(next.buffers[0].tag, kRecycledTag);
  EXPECT_EQ(next.buffers[0].sizes[0], 0u);
}
}  // namespace
