// needs: images/sensefw_wx72 images/sensefw_wx74 images/sensefw_wx75 images/sensefw_wx76
// Tests the communication between the sensing firmware and its host over the dock channel.
#include <gtest/gtest.h>

#include <random>
#include <regex>

#include "host/sense/machine.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct SensingHostTest : testing::Test {
  SensingHostTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
  }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};

TEST_F(SensingHostTest, DropsUnknownPacketsAndStopsTheImageAtDamagedOnes) {
  host.send_packet(0x13, kComm, 1, {1, 2, 3, 4});
  host.send_packet(0x11, 9, 1, {1, 2, 3, 4});
  const Bytes statistics = host.get(kComm, 0x61).data;
  EXPECT_EQ(statistics[48], 1);
  EXPECT_EQ(statistics[52], 1);
  host.send_packet(0x11, kComm, 1, {1, 2, 3, 4}, 0x10);
  ASSERT_TRUE(machine.session.run_until_stopped());
  EXPECT_TRUE(machine.session.crash_logs.logs.at(0).message.starts_with("[dock ch tl]: xsum err [comp="));
}

TEST_F(SensingHostTest, HostIgnoresAnswersToItsEarlierRequests) {
  constexpr u8 kVersion = 0xD0, kTimebase = 0xD6;
  for (u32 tag = 0; tag < 256; ++tag)
    host.send_packet(0x11, kComm, static_cast<u8>(tag), {kHidGet, 0, 1, 0, 0, 0, 0, 0, kVersion});
  machine.session.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// The ring is small, so that packets wrap around and the firmware has to wait while the host sleeps.
TEST_F(SensingHostTest, SendsThroughARingInTheHostsMemory) {
  constexpr u8 kLinkCounters = 0x66, kVersion = 0xD0, kTimebase = 0xD6;
  host.receive_through_ring(256);
  for (int i = 0; i < 100; ++i) ASSERT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
  EXPECT_GT(host.get(kComm, kLinkCounters).data.size(), 256u) << "the answer does not fit into the ring";
  host.sleep_for(100 * soc::kMillisecond);
  for (int i = 0; i < 20; ++i) host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kVersion});
  machine.session.run_for(110 * soc::kMillisecond);
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
  EXPECT_EQ(host.set(kComm, 0x90, {1}).status, IoStatus::ok) << "back to the FIFO";
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// The ring is full and ends with the first part of a packet when the firmware changes to the FIFO.
TEST_F(SensingHostTest, HostMemoryContainsNoIncompletePacketAfterAChangeToTheFifo) {
  constexpr u8 kVersion = 0xD0, kTimebase = 0xD6, kUseFifo = 0x90;
  host.receive_through_ring(256);
  host.sleep_for(100 * soc::kMillisecond);
  for (int i = 0; i < 20; ++i) host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kVersion});
  host.send_packet(0x11, kComm, 0, {kHidSet, 0, 2, 0, 0, 0, 0, 0, kUseFifo, 1});
  machine.session.run_for(110 * soc::kMillisecond);
  EXPECT_EQ(host.set(kComm, kUseFifo, {0}).status, IoStatus::ok);
  for (int i = 0; i < 20; ++i) ASSERT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// When the ring is set up, the FIFO is full and ends with the first part of a packet.
TEST_F(SensingHostTest, FinishesAPartlySentPacketBeforeUsingHostMemory) {
  constexpr u8 kLinkCounters = 0x66, kTimebase = 0xD6;
  host.sleep_for(10 * soc::kMillisecond);
  for (int i = 0; i < 10; ++i)
    host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kLinkCounters});
  machine.session.run_for(5 * soc::kMillisecond);
  host.receive_through_ring(4096);
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// The host has read the first part of a packet that does not fit into its ring. The new ring contains all of this
// packet.
TEST_F(SensingHostTest, RepeatsAPartlyReadPacketInANewRing) {
  constexpr u8 kLinkCounters = 0x66, kTimebase = 0xD6;
  host.receive_through_ring(64);
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kLinkCounters});
  machine.session.run_for(2 * soc::kMillisecond);
  host.receive_through_ring(4096);
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// While a driver on the host hangs, reports fill its ring and the firmware's memory for packets. One request is still
// unanswered when the next driver announces a new ring.
TEST_F(SensingHostTest, AcceptsANewRingWhenReportsHaveFilledTheOldOne) {
  constexpr u8 kMode = 0x00, kContinuous = 1, kTimebase = 0xD6;
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  host.receive_through_ring(256);
  EXPECT_EQ(host.set(kVandrel, kMode, {kContinuous}).status, IoStatus::ok);
  host.sleep_for(4 * soc::kSecond);
  machine.session.run_for(3900 * soc::kMillisecond);
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kTimebase});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_NO_THROW(host.receive_through_ring(4096));
  EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
}

// The firmware notifies the host through the FIFO of packets in the ring. The host has not read the FIFO's packets yet
// when the first packet is written to the ring.
TEST_F(SensingHostTest, IsNotifiedOfPacketsInItsRingWhileTheFifoStillContainsOthers) {
  constexpr u8 kTimebase = 0xD6;
  host.sleep_for(10 * soc::kMillisecond);
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kTimebase});
  machine.session.run_for(5 * soc::kMillisecond);
  EXPECT_NO_THROW(host.receive_through_ring(4096)) << "the answer to this request is in the ring";
}

// Only the image restarts, while it copies an answer to the host's ring. It must not keep the host's memory on.
TEST(SensingImages, ReleaseTheHostsMemoryAfterARestart) {
  constexpr u32 kHostMemory = 1;
  const struct {
    const char* image;
    u64 access_register;
    u32 requested;
  } kCases[] = {{"sensefw_wx72", 0x8'C018, 0xF'0000}, {"sensefw_wx74", 0x128, 1 << 13}};
  for (const auto& [image, access_register, requested] : kCases) {
    SCOPED_TRACE(image);
    host::SensingMachine machine(image);
    const auto is_accessed = [&] { return machine.chip.power_manager.get(access_register) & requested; };
    machine.session.boot();
    machine.session.run_until([&] { return machine.host.devices.contains(kOptical); });
    machine.host.receive_through_ring(4096);
    machine.host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, 0xD0});
    ASSERT_TRUE(
        machine.session.run_until([&] { return is_accessed() && machine.gates.get(0) & kHostMemory; }));
    machine.host.reset_connection();
    machine.session.boot();
    machine.session.run_until([&] { return machine.host.devices.contains(kOptical); });
    EXPECT_FALSE(is_accessed());
    EXPECT_FALSE(machine.gates.get(0) & kHostMemory);
  }
}

// The host reads its small ring more slowly than the reports arrive. With 44 bytes, an answer would arrive after more
// than a second if it waited for all reports that the firmware stores.
TEST(SensingImages, AnswerWhileReportsFillTheRing) {
  constexpr u8 kMode = 0x00, kAllFrames = 0x05, kAlgorithmFrames = 0x06, kEnables = 0x21, kTimebase = 0xD6;
  struct Case {
    const char* image;
    CommInterface interface;
    u8 mode;
    u32 ring_size;
  };
  for (const Case& c : {Case{"sensefw_wx72", kVandrel, 1, 1240}, {"sensefw_wx74", kTelurix, 5, 44}}) {
    SCOPED_TRACE(c.image);
    host::SensingMachine machine(c.image);
    host::SensingHost& host = machine.host;
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
    machine.session.run_for(50 * soc::kMillisecond);
    host.receive_through_ring(c.ring_size);
    for (const u8 report : {kAllFrames, kAlgorithmFrames})
      EXPECT_EQ(host.set(kOptical, report, {0xFF, 0xFF, 0xFF, 0x0F}).status, IoStatus::ok);
    EXPECT_EQ(host.set(kOptical, kEnables, {1, 1, 1, 1}).status, IoStatus::ok);
    EXPECT_EQ(host.set(c.interface, kMode, {c.mode}).status, IoStatus::ok);
    machine.session.run_for(1500 * soc::kMillisecond);
    EXPECT_EQ(host.get(kComm, kTimebase).data.size(), 12u);
  }
}

// Starts measurements on every device. Direct mode, in which the host controls a chip itself, has to end first.
void measure_everything(host::SensingHost& host, u32 round) {
  constexpr u8 kMode = 0x00, kAllFrames = 0x05, kDirect = 0x30;
  constexpr u8 kHeartRateModes[] = {6, 1, 7, 5, 15};
  const auto set = [&](CommInterface interface, u8 report, const Bytes& data) {
    if (host.devices.contains(interface)) ignore(host.set(interface, report, data).status);
  };
  for (const auto& [interface, device] : host.devices) ignore(host.trigger(interface));
  set(kOptical, kDirect, {0});
  set(kKelsund, kDirect, {0});
  set(kOptical, kAllFrames, {0xFF, 0xFF, 0xFF, 0x0F});
  set(kTelurix, kMode, {kHeartRateModes[round % std::size(kHeartRateModes)]});
  set(kFerrane, kMode, {1});
  set(kVandrel, kMode, {static_cast<u8>(round % 3)});
  set(kKelsund, kMode, {2});
}

// While the host sleeps, the buffer for reports becomes full. The firmware counts the reports that are lost.
TEST(SensingImages, CountTheReportsLostWhileTheHostSleeps) {
  constexpr u8 kChoose = 0xA0, kClearConfirmation = 0xA1, kConfirmation = 0xAA;
  struct Case {
    const char* image;
    CommInterface interface;
    std::size_t place;
    u32 round;  // argument of `measure_everything`
  };
  for (const Case& c : {Case{"sensefw_wx72", kTelurix, 16, 2},
                        {"sensefw_wx72", kKelsund, 0, 0},
                        {"sensefw_wx72", kVandrel, 0, 1},
                        {"sensefw_wx74", kTelurix, 16, 2},
                        {"sensefw_wx74", kKelsund, 0, 0}}) {
    SCOPED_TRACE(std::string(c.image) + " " + std::to_string(c.interface));
    host::SensingMachine machine(c.image);
    host::SensingHost& host = machine.host;
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
    const auto failed = [&] {
      EXPECT_EQ(host.set(kComm, kChoose, {c.interface, 0, 0, 0, 0}).status, IoStatus::ok);
      return host::value_at<u32>(host.get(kComm, kChoose).data, 5 + c.place);
    };
    for (u32 i = 0; i < 2; ++i) {  // the first round only starts the devices, which refuse modes before that
      measure_everything(host, c.round);
      machine.session.run_for(100 * soc::kMillisecond);
    }
    EXPECT_EQ(failed(), 0u);
    host.sleep_for(4 * soc::kSecond);
    machine.session.run_for(4100 * soc::kMillisecond);
    EXPECT_GT(failed(), 0u);
    host.set(kComm, kClearConfirmation, {c.interface, kConfirmation});
    EXPECT_EQ(failed(), 0u);
  }
}

// Sends random requests with any data and any length that fits, preferably for reports that exist, while frames arrive
// and the host sleeps from time to time.
void ask_anything(host::SensingMachine& machine) {
  host::SensingHost& host = machine.host;
  std::mt19937 random(3);
  std::vector<std::pair<CommInterface, u8>> known;
  std::map<IoStatus, u32> answers;
  std::vector<CommInterface> interfaces{kComm};
  for (const auto& [interface, device] : host.devices) interfaces.push_back(interface);
  u32 frames = 0;
  host.on_report = [&](const host::SensingReport& report) {
    frames += report.interface == kOptical && report.bytes[0] >= 0x50 && report.bytes[0] <= 0x58;
  };
  constexpr u32 kRound = 400;
  for (u32 i = 0; i < 10 * kRound; ++i) {
    if (i % kRound == kRound / 2) measure_everything(host, i / kRound);
    if (i % kRound > kRound / 2) machine.session.run_for(random() % 2 * soc::kMillisecond);
    if (random() % 50 == 0) host.sleep_for(random() % 20 * soc::kMillisecond);
    std::pair asked{interfaces[random() % interfaces.size()], static_cast<u8>(random())};
    if (!known.empty() && random() % 4) asked = known[random() % known.size()];
    Bytes report(1 + (random() % 8 ? random() % 6 : random() % 1680));
    for (u8& byte : report) byte = static_cast<u8>(random() % 3 ? random() % 8 : random());
    report[0] = asked.second;
    constexpr u8 kHostRing = 0x91, kTransfer = 0x95;  // these reports need valid addresses
    constexpr u8 kData = 0xB2;  // writes random calibrations to other devices, which stops the image
    if (asked.first == kComm &&
        (asked.second == kHostRing || asked.second == kTransfer || asked.second == kData))
      continue;
    const auto answer = host.request(asked.first, random() % 2 ? kHidGet : kHidSet, report);
    if (answer.status != IoStatus::unsupported) known.push_back(asked);
    ++answers[answer.status];
  }
  EXPECT_GT(answers[IoStatus::ok], 200u);
  EXPECT_GT(frames, 100u);
  EXPECT_EQ(host.get(kComm, 0xD1).data, Bytes(5));
}
TEST(SensingImages, AnswerRandomRequests) {
  for (const char* const image : {"sensefw_wx72", "sensefw_wx74", "sensefw_wx75", "sensefw_wx76"}) {
    SCOPED_TRACE(image);
    host::SensingMachine machine(image);
    machine.session.boot();
    machine.session.run_for(100 * soc::kMillisecond);
    ask_anything(machine);
  }
}

// Hosts expect the version in this format.
TEST(SensingImages, ReportTheirVersionAndName) {
  for (const std::string image : {"sensefw_wx72", "sensefw_wx74"}) {
    host::SensingMachine machine(image);
    machine.session.boot();
    const Bytes answer = machine.host.get(kComm, 0xD0).data;
    ASSERT_EQ(answer.back(), 0);
    const std::string version(answer.begin() + 2, answer.end() - 1);
    EXPECT_TRUE(std::regex_match(version, std::regex(R"(VelkoCVLFirmware-\d+\.\d+\.\d+_)" + image)))
        << version;
  }
}
}  // namespace
