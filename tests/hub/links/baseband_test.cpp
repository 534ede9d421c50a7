// The always-on image and the cellular baseband, connected by a UART.
#include "tests/hub/links/baseband.h"

#include <gtest/gtest.h>

#include <set>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/framework/profile/protocol.h"
#include "hub/links/baseband/statistics.h"
#include "hub/motion/core/sideband_packet.h"

namespace {
using Payload = soc::Baseband::Payload;
using Frame = std::pair<int, Payload>;

struct Booted : host::HubMachine {
  Booted() : HubMachine("tests/hub/links/baseband") {
    session.image.patches().set('bbOn', 1);
    board.baseband.switch_on();
    session.boot();
  }
};

struct BasebandTest : testing::Test {
  BasebandTest() {
    baseband.on_frame = [this](u8 type, const Payload& payload) { frames.emplace_back(type, payload); };
  }
  void run(u64 milliseconds) { session.run_for(milliseconds * soc::kMillisecond); }
  static std::span<const std::byte> bytes(const Payload& data) { return std::as_bytes(std::span(data)); }
  IoStatus send(u8 type, const Payload& payload) {
    Payload data{type};
    data.insert(data.end(), payload.begin(), payload.end());
    return service.command(kSendToBaseband, std::as_bytes(std::span(data))).status;
  }
  BasebandStatistics statistics() {
    return Reader(service.get(kBasebandStatistics).data).read<BasebandStatistics>();
  }
  void send_sideband(SidebandPacket::Code code, u8 value) {
    const SidebandPacket packet{.size = sizeof packet, .time = 0, .code = code, .value = value};
    EXPECT_EQ(motion.command(kSendReport, bytes_of(packet)).status, IoStatus::ok);
  }
  std::vector<std::pair<char, int>> reported() {
    std::vector<std::pair<char, int>> states;
    for (const auto& [type, payload] : std::exchange(frames, {}))
      if (type == kBasebandReport) states.emplace_back(payload.at(10), payload.at(11));
    return states;
  }
  template <typename T>
  static Payload payload(const T& data) {
    Payload result;
    for (const std::byte byte : data) result.push_back(std::to_integer<u8>(byte));
    return result;
  }

  Booted machine;
  host::Session& session = machine.session;
  soc::Baseband& baseband = machine.board.baseband;
  host::HubService& service = machine.driver.service("baseband");
  host::HubService& motion = machine.driver.service("qvra");
  std::vector<Frame> frames;
};

TEST_F(BasebandTest, HubSendsAndAnswersEchoRequests) {
  EXPECT_EQ(machine.board.baseband_uart.baud_rate(), 1'500'000u);
  EXPECT_EQ(service.command(kProbeBaseband, bytes({1, 2, 3})).status, IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{kBasebandProbe, {1, 2, 3}}}));
  baseband.send_packet(kBasebandProbeAnswer, Payload(20, 5));
  run(1);
  EXPECT_EQ(payload(service.command(kGetProbeAnswer).data), Payload(16, 5));
  EXPECT_EQ(service.command(kGetProbeAnswer).status, IoStatus::not_ready);

  run(100);
  EXPECT_FALSE(baseband.is_awake());
  frames.clear();
  baseband.send_packet(kBasebandProbe, {1, 2});
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{kBasebandProbeAnswer, {0, 0, 0, 0, 0xFE, 0xFD}}}));
  run(100);
  EXPECT_EQ(baseband.link_commands, (std::vector<u8>{0, 1, 0, 1}));
}

TEST_F(BasebandTest, ExchangesMessagesWithTheMotionService) {
  EXPECT_EQ(motion.command(kSendRequest, bytes({7, 8})).status, IoStatus::ok);
  EXPECT_EQ(motion.command(kSendRequest, bytes({7, 8})).status, IoStatus::busy);
  EXPECT_EQ(motion.command(kSendReport, bytes({9})).status, IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{kBasebandMotion, {7, 8}}, {kBasebandReport, {9}}}));
  motion.reports.clear();
  baseband.send_packet(kBasebandMotionAnswer, {4, 5, 6});
  run(1);
  ASSERT_EQ(motion.reports.size(), 1u);
  EXPECT_EQ(payload(motion.reports[0].data), (Payload{4, 5, 6}));
  baseband.send_packet(kBasebandMotion, {1, 2, 3});
  run(1);
  EXPECT_EQ(frames.back(), Frame(kBasebandMotionAnswer, {3}));
}

TEST_F(BasebandTest, LinkWorksAgainAfterTheBasebandDidNotAnswer) {
  baseband.is_silent = true;
  EXPECT_EQ(send(50, {1}), IoStatus::ok);
  run(60);
  EXPECT_EQ(statistics().link[3], 1u) << "abandoned";
  EXPECT_TRUE(frames.empty());
  baseband.is_silent = false;
  EXPECT_EQ(send(50, {2}), IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{50, {2}}}));
}

// The DMA shim keeps its power and settings. It requests more data when the packet has been sent, but the new image has
// not started this channel yet.
TEST_F(BasebandTest, ImageCanRestartWhileItSendsAPacket) {
  EXPECT_EQ(send(50, {1}), IoStatus::ok);
  run(5);
  const soc::Time previous = baseband.first_byte_at;
  EXPECT_EQ(send(50, Payload(20)), IoStatus::ok);
  ASSERT_TRUE(session.run_until([&] { return baseband.first_byte_at != previous; }));
  machine.restart();
  ASSERT_TRUE(session.run_until(session.is_up, soc::kSecond));
  frames.clear();
  EXPECT_EQ(send(50, {2}), IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{50, {2}}}));
}

TEST_F(BasebandTest, HostCanAllowASlowBasebandMoreTime) {
  baseband.answer_delay = 80 * soc::kMillisecond;
  EXPECT_EQ(service.set(kBasebandWakeTimeout, u32{200'000}), IoStatus::ok);
  EXPECT_EQ(send(50, {1}), IoStatus::ok);
  run(1000);
  EXPECT_EQ(frames, (std::vector<Frame>{{50, {1}}}));
  EXPECT_EQ(baseband.link_commands, (std::vector<u8>{0, 1})) << "both sides sleep";
}

TEST_F(BasebandTest, ALostRequestDoesNotBlockTheNextOne) {
  baseband.is_silent = true;
  EXPECT_EQ(motion.command(kSendRequest, bytes({1})).status, IoStatus::ok);
  run(60);
  baseband.is_silent = false;
  EXPECT_EQ(motion.command(kSendRequest, bytes({2})).status, IoStatus::ok);
  run(5);
  baseband.switch_on(false);
  run(1);
  baseband.switch_on();
  run(1);
  EXPECT_EQ(motion.command(kSendRequest, bytes({3})).status, IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{kBasebandMotion, {2}}, {kBasebandMotion, {3}}}));
}

// Requests that were made while the baseband was off, or did not answer any more, would be outdated when it is on
// again.
TEST_F(BasebandTest, GetsNoRequestsThatWereMadeWhileItWasOff) {
  baseband.is_silent = true;
  EXPECT_EQ(motion.command(kSendRequest, bytes({1})).status, IoStatus::ok);
  run(5);
  baseband.is_silent = false;
  baseband.switch_on(false);
  run(1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(motion.command(kSendRequest, bytes({1})).status, IoStatus::offline);
  baseband.switch_on();
  run(100);
  EXPECT_TRUE(frames.empty());
  EXPECT_EQ(motion.command(kSendRequest, bytes({2})).status, IoStatus::ok);
  run(5);
  EXPECT_EQ(frames, (std::vector<Frame>{{kBasebandMotion, {2}}}));
}

TEST_F(BasebandTest, GetsTheLatestMotionStateWhenSwitchedOnAgain) {
  using enum SidebandPacket::Code;
  const auto change = [&] {
    for (const u8 value : {1, 2, 3}) {
      send_sideband(kMotionState, value);
      send_sideband(kSignalSetByHost, value + 4);
    }
  };
  baseband.switch_on(false);
  run(1);
  change();
  baseband.switch_on();
  run(100);
  EXPECT_EQ(reported(), (std::vector<std::pair<char, int>>{{'A', 3}, {'C', 7}}));

  baseband.is_silent = true;  // if the baseband does not answer, the image waits for any message from it
  change();
  run(200);
  EXPECT_EQ(statistics().link[0], 3u) << "one wake for itself before";
  baseband.is_silent = false;
  baseband.send_packet(kBasebandProbeAnswer, {});
  run(100);
  EXPECT_EQ(reported(), (std::vector<std::pair<char, int>>{{'A', 3}, {'C', 7}}));

  send_sideband(kMotionState, 1);  // the baseband is switched off while the image sends this value
  baseband.switch_on(false);
  run(1);
  send_sideband(kMotionState, 2);
  baseband.switch_on();
  run(100);
  EXPECT_EQ(reported(), (std::vector<std::pair<char, int>>{{'A', 2}, {'C', 7}}));
}

TEST_F(BasebandTest, BasebandRequestIsAnsweredDuringOtherTraffic) {
  baseband.send_packet(kBasebandProbeAnswer, {});  // wakes the link, so that the next packet is sent at once
  run(3);
  baseband.send_packet(kBasebandMotion, {7});
  for (const u8 value : {1, 2}) {
    EXPECT_EQ(send(50, Payload(200, value)), IoStatus::ok);
    send_sideband(SidebandPacket::kMotionState, value);
  }
  run(20);
  EXPECT_EQ(std::ranges::count(frames, Frame(kBasebandMotionAnswer, {7})), 1);
  EXPECT_EQ(reported().back(), std::pair('A', 2));
}

TEST_F(BasebandTest, DamagedFramesAreCountedAndSkipped) {
  EXPECT_EQ(send(50, {1}), IoStatus::ok);
  run(2);
  baseband.send_invalid_bytes({'O', 'C', 'P', 50, 12, 0, 0, 1, 1, 1, 1, 1});
  baseband.send_invalid_bytes({'O', 'C', 'P', 50, 255, 255, 0, 1});
  baseband.send_packet(kBasebandProbe, Payload(245, 1));
  run(5);
  EXPECT_EQ(frames.back(), Frame(50, {1})) << "four bytes more than a frame can have";
  baseband.send_packet(kBasebandProbe, Payload(100, 1));
  run(5);
  EXPECT_EQ(frames.back().first, kBasebandProbeAnswer);
  EXPECT_EQ(statistics().receive_errors, 2u);
}

TEST_F(BasebandTest, InvalidPacketsAreRefused) {
  EXPECT_EQ(send(50, {}), IoStatus::bad_argument);
  EXPECT_EQ(send(50, Payload(247, 1)), IoStatus::bad_argument);
  EXPECT_EQ(service.set(kBasebandWakeCommandPrefix, bytes(Payload(33, 1))), IoStatus::bad_argument);
  EXPECT_EQ(service.set(kBasebandBaudRate, u32{0}), IoStatus::bad_argument);
  EXPECT_EQ(service.set(kBasebandQuiesced, u32{1}), IoStatus::ok);
  EXPECT_EQ(send(50, {1}), IoStatus::ok) << "the line decides";
  baseband.switch_on(false);
  run(1);
  EXPECT_EQ(send(50, {1}), IoStatus::offline);
  EXPECT_EQ(statistics().quiesces, 1u);
}

// The link must work again after the baseband was switched off, whatever both sides were doing at that moment.
TEST_F(BasebandTest, CanBeSwitchedOffAtAnyMoment) {
  EXPECT_EQ(service.set(kBasebandWakeCommandPrefix, bytes(Payload(32, 1))), IoStatus::ok);
  for (u64 moment = 0; moment < 10'000; moment += 190) {
    ASSERT_EQ(send(50, {1}), IoStatus::ok) << moment;
    if (moment % 4) baseband.send_packet(kBasebandReport, Payload(100, 2));
    session.run_for(moment * soc::kMicrosecond);
    baseband.switch_on(false);
    run(20);
    baseband.switch_on();
    run(100);
    frames.clear();
    ASSERT_EQ(send(51, {2}), IoStatus::ok) << moment;
    run(100);
    ASSERT_FALSE(frames.empty()) << moment;
    ASSERT_EQ(frames.back(), Frame(51, {2})) << moment;
  }
}

// Each layer of the protocol has its own code for profile records: kLink, kStream or kPackets. The first word of a
// record is the event. Records with raw bytes have the layer's code minus 2, and only the lower half of their first
// word is the event.
TEST_F(BasebandTest, HostCanRecordEventsOfEachProtocolLayer) {
  host::HubService& profile = machine.driver.service("profile");
  constexpr char kAllLayers[] = "6:0:2a";
  ASSERT_EQ(profile.command(kProfileConfigureByText, bytes_of(kAllLayers)).status, IoStatus::ok);
  EXPECT_EQ(service.command(kProbeBaseband, bytes({1, 2, 3})).status, IoStatus::ok);
  run(100);
  std::set<std::pair<u32, u32>> seen;
  for (host::HubMessageData data; !(data = profile.get(kProfileRecords).data).empty();)
    for (Reader reader(data); reader.remaining();) {
      const auto record = reader.read<ProfileRecord>();
      seen.emplace(record.code, record.code & 2 ? record.words[0] : record.words[0] & 0xFFFF);
    }
  constexpr u32 kLink = 0x0600'0103, kStream = 0x0600'0303, kPackets = 0x0600'0503;
  for (const auto& event : std::set<std::pair<u32, u32>>{
           {kLink, 1},      {kLink, 2},       {kLink, 3},        {kLink, 6},     {kLink, 30},
           {kLink, 31},     {kLink, 32},      {kLink - 2, 5},    {kLink - 2, 6}, {kLink - 2, 8},
           {kLink - 2, 14}, {kStream, 50},    {kStream, 60},     {kStream, 61},  {kStream, 62},
           {kStream, 63},   {kStream - 2, 9}, {kStream - 2, 10}, {kPackets, 3},  {kPackets, 40},
           {kPackets, 42},  {kPackets - 2, 3}})
    EXPECT_TRUE(seen.contains(event)) << std::hex << event.first << std::dec << ' ' << event.second;
}
}  // namespace
