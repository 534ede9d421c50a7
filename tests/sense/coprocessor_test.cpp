// needs: images/sensefw_wx72
// Tests the second sensing coprocessor and the device that is connected to it. The first coprocessor forwards the
// host's requests to this device.
#include <gtest/gtest.h>

#include <algorithm>

#include "host/sense/machine.h"
#include "sense/merva/protocol.h"

namespace {
using Bytes = host::SensingHost::Bytes;

std::span<const std::byte> bytes_of(const auto& values) { return std::as_bytes(std::span(values)); }

struct SecondCoprocessorTest : testing::Test {
  void boot() {
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kOptical); }));
  }
  std::string stop_message() {
    if (!machine.session.run_until_stopped()) return "";
    return machine.session.crash_logs.logs.at(0).message;
  }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
  host::SecondCoprocessor& coprocessor = machine.second_coprocessor;
};

TEST_F(SecondCoprocessorTest, AnswersTheHostsRequests) {
  boot();
  ASSERT_TRUE(host.devices.contains(kMerva));
  EXPECT_EQ(host.devices[kMerva].report_descriptor.size(), 104u);
  EXPECT_EQ(host.get(kMerva, 0x05), (host::SensingHost::Answer{IoStatus::ok, {1, 2, 3}}));
  EXPECT_EQ(host.set(kMerva, 0x05, {7, 8}).status, IoStatus::ok);
  EXPECT_EQ(machine.bridged_device->reports[0x05], (Bytes{7, 8}));
  EXPECT_EQ(host.get(kMerva, 0x06).status, IoStatus::unsupported) << "the device does not know it";
  EXPECT_EQ(host.get(kMerva, 0xD3).status, IoStatus::unsupported);
  EXPECT_EQ(host.set(kMerva, 0x05, Bytes(1000)).status, IoStatus::bad_argument);
  const Bytes text = host.get(kComm, 0xD9).data;
  EXPECT_EQ(std::string(text.begin() + 2, text.end()), coprocessor.version + '\0');

  EXPECT_EQ(host.set_property(kMerva, "cal-MvCl", Bytes(40, 9)), IoStatus::ok);
  EXPECT_EQ(machine.bridged_device->calibrations.at(0x8000), Bytes(40, 9));
  EXPECT_EQ(host.set(kComm, 0xB3, {kMerva, 0x00, 0x80}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, 0xB3).data.size(), 43u);

  EXPECT_EQ(host.set(kComm, 0xA0, {kMerva, 0, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, 0xA0).data.size(), 5u + 36 + 28);
}

TEST_F(SecondCoprocessorTest, ForwardsUnsolicitedReports) {
  boot();
  constexpr u8 kShortReport = 207, kId = 0x42;
  host.reports.clear();
  const Bytes report = [] {
    Bytes bytes(17);
    bytes[0] = kId;
    return bytes;
  }();
  for (int i = 0; i < 200; ++i) {  // enough reports to make the ring wrap around
    coprocessor.send(kCoprocessorDevice, kShortReport, bytes_of(report));
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_EQ(std::ranges::count_if(host.reports,
                                  [&](const host::SensingReport& sent) {
                                    return sent.interface == kMerva && sent.bytes == report;
                                  }),
            200);
}

TEST_F(SecondCoprocessorTest, ForwardsDetentsToTheAlwaysOnProcessor) {
  constexpr u8 kDetentCommand = 191, kCounters = 0xA0;
  constexpr std::size_t kDetentCounters = 14;  // numbers of commands sent and not sent
  boot();
  const std::array detent{MervaDetentMessage{.time = 0, .duration = 100'000, .steps = 9}};
  for (u32 count = 1; count <= 3; ++count) {
    coprocessor.send(kCoprocessorDevice, kDetentCommand, bytes_of(detent));
    machine.session.run_for(10 * soc::kMillisecond);
    ASSERT_EQ(machine.always_on.detents.size(), count);
    EXPECT_EQ(machine.always_on.detents.back().steps, 9);
    const Bytes counters = host.get(kMerva, kCounters).data;
    EXPECT_EQ((host::value_at<std::array<u32, 2>>(counters, kDetentCounters)), (std::array{count, 0u}));
  }
}

TEST_F(SecondCoprocessorTest, WorksIfNoDeviceIsConnectedToTheCoprocessor) {
  coprocessor.has_device = false;
  boot();
  EXPECT_FALSE(host.devices.contains(kMerva));
  EXPECT_EQ(host.set(kComm, 0xA0, {kMerva, 0, 0, 0, 0}).status, IoStatus::ok);
  EXPECT_EQ(host.get(kComm, 0xA0).status, IoStatus::ok) << "nobody is asked who is not there";
  EXPECT_EQ(host.trigger(kMerva), IoStatus::ok) << "starting an interface without a device succeeds";
}

// A forwarded request does not fit into the ring until the second coprocessor has read the request for its version, or
// has restarted.
TEST_F(SecondCoprocessorTest, ForwardsRequestsEvenIfTheCoprocessorReadsSlowly) {
  coprocessor.read_delay = 100 * soc::kMicrosecond;
  for (const bool restarts : {false, true}) {
    SCOPED_TRACE(restarts);
    host.reset_connection();
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kMerva); }));
    if (restarts) {
      machine.coprocessor_mailbox.inbox.clear();  // the restart discards words that were not read
      coprocessor.restart();
    }
    EXPECT_EQ(host.get(kMerva, 0x05), (host::SensingHost::Answer{IoStatus::ok, {1, 2, 3}}));
    EXPECT_EQ(host.get(kMerva, 0x06).status, IoStatus::unsupported);
  }
}

TEST_F(SecondCoprocessorTest, FirstCoprocessorStopsIfTheSecondDoesNotStart) {
  coprocessor.is_silent = true;
  machine.session.start();
  EXPECT_EQ(stop_message(), "[WQN]: control endpoint timeout");
}

// The second coprocessor restarts while messages are in transit in both directions; the first one continues to run.
TEST_F(SecondCoprocessorTest, AnswersRequestsAgainAfterARestart) {
  boot();
  constexpr u8 kShortReport = 207;
  const Bytes report{0x42, 1, 2, 3};
  for (int round = 0; round < 5; ++round) {
    SCOPED_TRACE(round);
    coprocessor.send(kCoprocessorDevice, kShortReport, bytes_of(report));
    host.send_packet(0x11, kMerva, 200, {kHidGet, 0, 1, 0, 0, 0, 0, 0, 5});
    coprocessor.restart();
    machine.session.run_for(round * soc::kMillisecond);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(host.get(kMerva, 0x05), (host::SensingHost::Answer{IoStatus::ok, {1, 2, 3}}));
  }
}

// The host restarts the first coprocessor; the second one still runs and sends messages.
TEST_F(SecondCoprocessorTest, FirstCoprocessorStartsWhileMessagesForItsPreviousRunArrive) {
  boot();
  constexpr u8 kShortReport = 207;
  for (const soc::Time pause : {0, 100, 500}) {
    SCOPED_TRACE(pause);
    coprocessor.send(kCoprocessorDevice, kShortReport, bytes_of(Bytes{0x42, 1, 2, 3}));
    host.reset_connection();
    machine.session.start();
    machine.session.run_for(pause * soc::kMicrosecond);
    if (coprocessor.is_up())
      coprocessor.send(kCoprocessorDevice, kShortReport, bytes_of(Bytes{0x42, 1, 2, 3}));
    ASSERT_TRUE(machine.session.run_until([&] { return host.devices.contains(kMerva); }));
    EXPECT_EQ(host.get(kMerva, 0x05).status, IoStatus::ok);
  }
}

TEST_F(SecondCoprocessorTest, RequestedCrashStopsTheFirstCoprocessorToo) {
  boot();
  host.send_packet(0x11, kComm, 1, {kHidSet, 0, 2, 0, 0, 0, 0, 0, 0x93, 1});
  EXPECT_EQ(stop_message(), "the second sensing coprocessor was told to crash");
}

TEST(SecondCoprocessorLink, StopsTheImageAtProtocolErrors) {
  struct Case {
    u32 word;
    const char* message;
  };
  for (const auto& [word, message] :
       {Case{0x2, "wqn_comm: unknown opcode[2]"}, {0x307, "ep register failed, ep[3]"}}) {
    SCOPED_TRACE(message);
    host::SensingMachine machine("sensefw_wx72");
    machine.session.boot();
    ASSERT_TRUE(machine.session.run_until([&] { return machine.second_coprocessor.is_up(); }));
    machine.coprocessor_mailbox.send(word);
    ASSERT_TRUE(machine.session.run_until_stopped());
    EXPECT_EQ(machine.session.crash_logs.logs.at(0).message, message);
  }
}
}  // namespace
