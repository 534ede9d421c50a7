// Sends long commands in both directions, through shared memory that the image provides (lender_image.cpp).
#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/display/machine.h"
#include "kit/endpoints/packet_types.h"

namespace {
class Lender : public testing::Test {
 protected:
  Lender() {
    display.session.boot();
    display.system.connect();
    sessions.connect();
    sessions["system"];
  }

  host::DisplayMachine display{"tests/display/lender"};
  host::DisplaySessions& sessions = display.sessions(43);
};

TEST_F(Lender, UsesReturnedMemoryAgain) {
  const host::DisplaySession& session = sessions["system"];
  const auto use_memory = [&] {
    const u32 size = 5000;
    const auto allocation =
        Reader(session.command(kPacketAllocateMemory, bytes_of(size)).data).read<MemoryAllocation>();
    const auto name = host::to_display_bytes("name");
    std::ranges::copy(name, display.session.memory.at(allocation.address, size).bytes.begin());
    const OutOfLineBufferLocations locations{
        .input = allocation.cookie, .output_size = 300, .input_size = 4, .input_is_cookie = 1};
    std::vector<std::byte> payload(sizeof(u32));
    const auto where = bytes_of(locations);
    payload.insert(payload.end(), where.begin(), where.end());
    const auto answer = sessions.await_answer(sessions.send(
        session.interface,
        {.category = PacketCategory::command_with_buffers, .type = kGetNamedProperty, .payload = payload}));
    EXPECT_EQ(answer.status, IoStatus::ok);
    const auto description = Reader(answer.data).read<OutOfLineAnswer>();
    const auto value =
        display.session.memory.at(description.locations.output, description.locations.output_size).bytes;
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(value.data())), "system");
    for (const MemoryAllocation& back :
         {allocation, MemoryAllocation{description.locations.output, description.cookie},
          MemoryAllocation{1, 2}})
      session.report(kPacketReleaseMemory, bytes_of(back));
    display.session.run_for(soc::kMillisecond);  // the firmware does not answer these reports
  };
  use_memory();
  const u64 before = display.firmware_object_count();
  for (int i = 0; i < 5; ++i) use_memory();
  EXPECT_EQ(display.firmware_object_count(), before);
}

TEST_F(Lender, ReclaimsItsMemoryWhenTheHostDisconnects) {
  const auto borrow_and_disconnect = [&] {
    const u32 size = 5000;
    EXPECT_EQ(sessions["system"].command(kPacketAllocateMemory, bytes_of(size)).status, IoStatus::ok);
    sessions.disconnect();
    sessions.connect();
    display.session.run_for(10 * soc::kMillisecond);
    return display.firmware_object_count();
  };
  const u64 objects = borrow_and_disconnect();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(borrow_and_disconnect(), objects);
}

TEST_F(Lender, RefusesToProvideMemoryWhenNoneIsLeft) {
  const host::DisplaySession& session = sessions["system"];
  const u32 size = 1;
  std::vector<MemoryAllocation> allocations;
  host::DisplayAnswer answer;
  while (answer = session.command(kPacketAllocateMemory, bytes_of(size)), answer.status == IoStatus::ok) {
    allocations.push_back(Reader(answer.data).read<MemoryAllocation>());
    ASSERT_LT(allocations.size(), 1000u);
  }
  EXPECT_EQ(answer.status, IoStatus::no_memory);
  for (const MemoryAllocation& allocation : allocations)
    session.report(kPacketReleaseMemory, bytes_of(allocation));
  EXPECT_EQ(session.command(kPacketAllocateMemory, bytes_of(size)).status, IoStatus::ok);
}

TEST_F(Lender, ReturnsAnErrorIfThereIsNoMemoryForTheAnswer) {
  const host::DisplaySession& session = sessions["system"];
  for (const auto& [size, status] : {std::pair(100u, IoStatus::ok), {1u << 30, IoStatus::no_memory}}) {
    std::vector<std::byte> payload(sizeof(u32));
    const OutOfLineBufferLocations locations{.output_size = size};
    for (const auto part : {bytes_of(locations), host::to_display_bytes("name")})
      payload.insert(payload.end(), part.begin(), part.end());
    EXPECT_EQ(
        sessions
            .await_answer(sessions.send(session.interface, {.category = PacketCategory::command_with_buffers,
                                                            .type = kGetNamedProperty,
                                                            .payload = payload}))
            .status,
        status);
  }
}

TEST_F(Lender, SendsCommandsToTheHostAndReceivesTheAnswers) {
  sessions.on_command = [](u32, const Packet& packet) {
    return host::DisplayAnswer{IoStatus::ok, {packet.payload.rbegin(), packet.payload.rend()}};
  };
  const u64 before = display.firmware_object_count();
  const auto answer = sessions["system"].command(400, host::to_display_bytes("12345"));
  EXPECT_EQ(answer.status, IoStatus::ok);
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(answer.data.data()), answer.data.size()), "54321");
  EXPECT_EQ(display.firmware_object_count(), before);
}

// The host could take an answer from before its restart for the answer to a new command with the same number.
TEST_F(Lender, DoesNotAnswerCommandsOfAnEndedConnection) {
  const auto receive = std::exchange(sessions.link.on_record, [](const RingRecord&) {});
  const u16 number = sessions["system"].begin_command(400, host::to_display_bytes("1"));
  display.session.run_for(soc::kMillisecond);
  sessions.link.on_record = receive;
  sessions.connect();
  EXPECT_EQ(sessions["system"].property("name").text, "system");
  display.session.run_for(soc::kMillisecond);
  EXPECT_FALSE(sessions.answers.contains(number));
}

// Sessions are notified that the host has connected. A session that starts during these notifications must also be
// notified once.
TEST_F(Lender, NewSessionGetsExactlyOneConnectionNotification) {
  const host::DisplaySession& guest = sessions["lender-zorc"];
  display.session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(guest.reports.size(), 1u);
  EXPECT_EQ(guest.reports[0].type, 401);
}

TEST_F(Lender, EndedSessionLogsHowManyReportsItCouldNotSend) {
  EXPECT_EQ(sessions["lender-zorc"].command(402).status, IoStatus::ok);
  const auto is_counted = [&] { return display.session.syslog.has_line("outRepErr:2 "); };
  EXPECT_TRUE(display.session.run_until(is_counted, soc::kSecond / 10));
}
}  // namespace
