// needs: images/hubfw
// The host connects the always-on image with a simulated display coprocessor, which echoes all messages.
#include <gtest/gtest.h>

#include <array>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/application/protocol.h"
#include "hub/framework/services/protocol.h"
#include "hub/links/display/protocol.h"

namespace {
struct Booted : host::HubMachine {
  Booted() { session.boot(); }
};

struct DisplayLink : testing::Test {
  static constexpr u32 kMemory = 32768;

  DisplayLink() {
    link.on_record = [&](const RingRecord& record) {
      for (PacketReader packets(record.payload); const auto packet = packets.next();) {
        if (packet->category == PacketCategory::command) send_back(*packet, record.interface);
        if (packet->type == kServiceDescriptor)
          services.push_back(Reader(packet->payload).read<ServiceDescriptor>());
      }
    };
  }
  void send_back(const Packet& packet, u32 interface) {
    const auto data = packet.payload.subspan(sizeof(u32));
    received.push_back({session.chip.now(), {data.begin(), data.end()}});
    const auto status = bytes_of(IoStatus::ok);
    host::HubMessageData payload(status.begin(), status.end());
    payload.insert(payload.end(), data.begin(), data.end());
    const PacketHeaders headers(
        {.category = PacketCategory::response, .type = packet.type, .sequence = packet.sequence, .time = 77},
        payload.size(), 1, 0, PacketVersion::hub);
    EXPECT_EQ(link.send(std::array{headers.bytes(), std::span<const std::byte>(payload)}, interface),
              RingStatus::written);
  }
  void connect(u64 size = kMemory) {
    EXPECT_EQ(control.set(kDisplayLinkMemory, DisplayLinkMemory{memory.address, size}), IoStatus::ok);
    EXPECT_EQ(control.set(kDisplayLinkEnable, u8{1}), IoStatus::ok);
    ASSERT_TRUE(session.run_until([&] { return link.state() == LinkConversation::started; }));
  }
  IoStatus echo(std::string_view text) {
    const IoStatus status = control.command(kDisplayEchoRequest, std::as_bytes(std::span(text))).status;
    session.run_for(10 * soc::kMillisecond);
    return status;
  }
  std::vector<DisplayEcho> echoes() {
    const auto answer = control.command(kGetDisplayEchoes, {}, 1024);
    std::vector<DisplayEcho> echoes(answer.data.size() / sizeof(DisplayEcho));
    std::memcpy(echoes.data(), answer.data.data(), answer.data.size());
    return echoes;
  }

  struct ReceivedData {
    soc::Time time;
    host::HubMessageData data;
  };
  std::vector<ReceivedData> received;
  std::vector<ServiceDescriptor> services;

  Booted machine;
  host::Session& session = machine.session;
  host::HubService& control = machine.driver.service("pyx-control");
  host::Mailbox display{machine.chip.core, machine.chip.link(3).peer};
  const host::Buffer memory = session.memory.allocate(kMemory);
  host::LinkEndpoint link{
      session, display, 32, {LinkHandshake::wait_for_ready, LinkActivation::controlled_by_client}};
};

TEST_F(DisplayLink, DisplayProcessorReturnsEchoMessages) {
  EXPECT_EQ(echo("early"), IoStatus::not_ready);
  connect();
  session.run_for(10 * soc::kMillisecond);
  const auto it = std::ranges::find_if(services, [](const ServiceDescriptor& service) {
    return std::string_view(service.name) == "pyx-control";
  });
  ASSERT_NE(it, services.end());
  EXPECT_EQ(u32{it->extra}, control.id);
  EXPECT_EQ(control.set(kDisplayLinkMemory, DisplayLinkMemory{memory.address, kMemory}), IoStatus::error);
  EXPECT_EQ(control.command(kGetDisplayEchoes).status, IoStatus::no_data);
  const std::string long_text(100, 'x');
  for (const auto text : {std::string_view("one"), std::string_view(long_text)})
    EXPECT_EQ(echo(text), IoStatus::ok);
  const auto received = echoes();
  ASSERT_EQ(received.size(), 2u);
  EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(received[0].data), received[0].size), "one");
  EXPECT_EQ(received[0].answered, 77u);
  EXPECT_GT(received[0].received, received[0].sent);
  EXPECT_EQ(received[1].size, DisplayEcho::kMaxSize);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(echo("again"), IoStatus::ok);
  EXPECT_EQ(echo("too many"), IoStatus::no_memory);
  EXPECT_EQ(echoes().size(), 5u);
}

// The hub switches the display's coprocessor off between messages, so its mailbox must not be accessed then.
TEST_F(DisplayLink, CrashLogIsWrittenWhileTheDisplayProcessorIsOff) {
  connect();
  session.run_for(10 * soc::kMillisecond);
  EXPECT_TRUE(session.request_crash_log());
}

TEST_F(DisplayLink, WorksWithAnOddNumberOfSharedMemoryPages) {
  connect(3 * 4096);
  EXPECT_EQ(echo("one"), IoStatus::ok);
  EXPECT_EQ(echoes().size(), 1u);
}

TEST_F(DisplayLink, CanGetItsMemoryAfterItWasEnabled) {
  EXPECT_EQ(control.set(kDisplayLinkEnable, u8{1}), IoStatus::ok);
  session.run_for(10 * soc::kMillisecond);
  connect();
  EXPECT_EQ(echo("one"), IoStatus::ok);
  EXPECT_EQ(echoes().size(), 1u);
}

TEST_F(DisplayLink, LogsThatReportsWereLostBecauseTheQueueWasFull) {
  const auto statistics = [&] {
    EndpointInfo found{};
    const auto list = machine.driver.service("HMXApp").command(kGetProperty, bytes_of(kEndpointList), 8192);
    for (Reader endpoints(list.data); endpoints.remaining() >= sizeof found && found.kind != 9;)
      found = endpoints.read<EndpointInfo>();
    return found;
  };
  connect();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(echo("one"), IoStatus::ok);
  EXPECT_EQ(statistics().replays, 1u) << "only the start of the link counts";
  EXPECT_EQ(statistics().not_written, 0u);
  EXPECT_EQ(echoes().size(), 5u);
  link.enable_reading(false);
  const std::string text(200, 'x');
  for (int i = 0; i < 60; ++i) EXPECT_EQ(echo(text), IoStatus::ok);
  EXPECT_GT(statistics().not_written, 0u);
  const auto is_logged = [&] {
    return machine.log.has_line("flushEpStore: historical queue is full (9:pyx)");
  };
  EXPECT_TRUE(session.run_until(is_logged, 31 * soc::kSecond)) << "the host gets the log after 30 seconds";
  EXPECT_TRUE(machine.log.has_line("enqueueReport: queue is full (9:pyx:"));
}

TEST_F(DisplayLink, EchoMessagesAreRepeatedAtTheRequestedInterval) {
  connect();
  const RepeatDisplayEchoRequest repetition{.mode = RepeatDisplayEchoRequest::kRepeatingMode,
                                            .first_delay = 1000,
                                            .period = 100'000,
                                            .left = 3,
                                            .counter = 0,
                                            .command = kDisplayEchoRequest,
                                            .size = 1,
                                            .data = {7}};
  EXPECT_EQ(control.command(kRepeatDisplayEcho, bytes_of(repetition)).status, IoStatus::ok);
  session.run_for(soc::kSecond);
  ASSERT_EQ(received.size(), 3u);
  for (u32 i = 0; i < received.size(); ++i)
    EXPECT_EQ(received[i].data, host::HubMessageData{std::byte(7 + i)});
  EXPECT_NEAR(static_cast<double>(received[2].time - received[1].time), 100 * soc::kMillisecond,
              soc::kMillisecond);
}
}  // namespace
