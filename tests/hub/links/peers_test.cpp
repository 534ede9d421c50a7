// needs: images/hubfw
// The always-on image with simulated neighbouring coprocessors.
#include <gtest/gtest.h>

#include <algorithm>

#include "common/reader.h"
#include "host/hub/sensing_coprocessor.h"
#include "hub/framework/services/protocol.h"
#include "hub/links/sensing/protocol.h"
#include "hub/sensors/properties.h"
#include "hub/sensors/samples.h"
#include "tests/hub/links/display.h"

namespace {
struct DisplayCoprocessor : testing::Test {
  host::HubMachine machine{"tests/hub/links/display"};
  host::Session& session = machine.session;
};

struct SensingCoprocessor : testing::Test {
  SensingCoprocessor() {
    machine.session.boot();
    sensing.start();
  }

  host::HubMachine machine;
  host::SensingCoprocessor sensing{machine};
};

TEST_F(SensingCoprocessor, GetsAccelerationAtTheRequestedInterval) {
  constexpr u32 kInterval = 10'000;
  EXPECT_EQ(sensing.motion.set(kReportInterval, kInterval), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  sensing.motion.reports.clear();
  machine.session.run_for(soc::kSecond);
  const auto& reports = sensing.motion.reports;
  ASSERT_NEAR(static_cast<double>(reports.size()), 100, 5);
  for (u64 i = 0; i < reports.size(); ++i) {
    const host::HubReport& report = reports[i];
    const auto sample = Reader(report.data).read<HMX_motion_sample>();
    EXPECT_NEAR(static_cast<double>(report.time - reports[0].time), static_cast<double>(i * kInterval), 100);
    EXPECT_EQ(report.type, kAccelerationSample);
    EXPECT_EQ(sample.event & 0xFFFF, 0xFF00u);
    EXPECT_NEAR(from_q16(sample.z), -1, 0.01);
  }
}

TEST_F(SensingCoprocessor, HubPowersTheDmaOnAndOffOnRequest) {
  constexpr u32 kMaxSize = 214, kStatistics = 215;
  const auto now = [&] { return machine.chip.ticks() / 24; };
  const auto turn = [&](bool on) {
    const DmaEnableRequest request{.time = now(), .unused = 0, .on = on};
    return Reader(sensing.comm.command(kEnableDmaCommandCode, bytes_of(request)).data)
        .read<DmaEnableRequest>();
  };
  const DmaEnableRequest on = turn(true);
  EXPECT_LT(on.unused - on.time, 50u);
  machine.session.run_for(soc::kMillisecond);
  const DmaEnableRequest off = turn(false);
  const auto statistics = Reader(sensing.comm.get(kStatistics).data).read<DmaStatistics>();
  EXPECT_NEAR(static_cast<double>(statistics.last_on), static_cast<double>(off.unused - on.unused), 5);
  EXPECT_EQ(statistics.users, 0u);
  EXPECT_EQ(Reader(sensing.comm.get(kMaxSize).data).read<u64>(),
            std::max(on.unused - on.time, off.unused - off.time));
  EXPECT_EQ(sensing.comm.command(kEnableDmaCommandCode, bytes_of(u64{1})).status, IoStatus::bad_argument);
  const DmaEnableRequest early{.time = now() + 1000, .unused = 0, .on = true};
  EXPECT_EQ(sensing.comm.command(kEnableDmaCommandCode, bytes_of(early)).status, IoStatus::ok);
  EXPECT_LT(Reader(sensing.comm.get(kMaxSize).data).read<u64>(), 50u) << "its clock is a little ahead";
}

// For tests, the host can also request the DMA. It cannot withdraw the sensing coprocessor's request, and a restart of
// that coprocessor does not withdraw the host's request.
TEST_F(SensingCoprocessor, HostCannotPowerOffTheDmaWhileTheCoprocessorNeedsIt) {
  constexpr u32 kStatistics = 215, kTestOn = 217, kTestOff = 219;
  host::HubService& application = machine.driver.service("HMXApp");
  const auto votes = [&] { return Reader(application.get(kStatistics).data).read<DmaStatistics>().sensing; };
  EXPECT_EQ(application.set(kTestOff, u8{1}), IoStatus::bad_argument);
  EXPECT_EQ(sensing.comm.command(kEnableDmaCommandCode, bytes_of(DmaEnableRequest{.on = true})).status,
            IoStatus::ok);
  EXPECT_EQ(application.set(kTestOff, u8{1}), IoStatus::bad_argument);
  EXPECT_EQ(application.set(kTestOn, u8{1}), IoStatus::ok);
  EXPECT_EQ(votes(), 2);
  sensing.start();
  EXPECT_EQ(votes(), 1);
  EXPECT_EQ(application.set(kTestOff, u8{1}), IoStatus::ok);
  EXPECT_EQ(votes(), 0);
}

TEST_F(SensingCoprocessor, ARestartCancelsItsRequests) {
  constexpr u32 kStatistics = 215;
  EXPECT_EQ(sensing.motion.set(kReportInterval, u32{10'000}), IoStatus::ok);
  EXPECT_EQ(sensing.comm.command(kEnableDmaCommandCode, bytes_of(DmaEnableRequest{.on = true})).status,
            IoStatus::ok);
  sensing.start();
  sensing.motion.reports.clear();
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_TRUE(sensing.motion.reports.empty());
  EXPECT_EQ(Reader(sensing.comm.get(kStatistics).data).read<DmaStatistics>().users, 0u);
  EXPECT_EQ(sensing.motion.set(kReportInterval, u32{10'000}), IoStatus::ok);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_FALSE(sensing.motion.reports.empty());
}

// During a test mode of the accelerometer, the sensing coprocessor's request for a report interval fails, but it takes
// effect when the host ends the test mode. A later restart of the coprocessor must still cancel the interval.
TEST_F(SensingCoprocessor, ARestartAlsoCancelsItsDelayedRequests) {
  host::HubService& accelerometer = machine.driver.service("accel");
  EXPECT_EQ(accelerometer.set(kTestMode, std::array<u32, 2>{12, 1}), IoStatus::ok);
  EXPECT_EQ(sensing.motion.set(kReportInterval, u32{10'000}), IoStatus::not_permitted);
  EXPECT_EQ(accelerometer.set(kTestMode, u32{0}), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_FALSE(sensing.motion.reports.empty());
  sensing.start();
  machine.session.run_for(10 * soc::kMillisecond);
  sensing.motion.reports.clear();
  machine.session.run_for(soc::kSecond);
  EXPECT_TRUE(sensing.motion.reports.empty());
}

// The display's coprocessor sleeps. It is woken before anything is sent, and then gets all waiting reports together.
TEST_F(DisplayCoprocessor, IsWokenAndGetsAllWaitingReports) {
  host::Mailbox display(machine.chip.core, machine.chip.link(3).peer);
  const host::Buffer memory = session.memory.allocate(kDisplayMemory);
  host::LinkEndpoint link(session, display, 32,
                          {LinkHandshake::wait_for_ready, LinkActivation::controlled_by_client});
  std::vector<u32> received;
  link.on_record = [&](const RingRecord& record) {
    PacketReader packets(record.payload);
    while (const auto packet = packets.next())
      if (packet->type == kSensorData) received.push_back(Reader(packet->payload).read<u32>());
  };
  session.boot();
  host::HubService& control = machine.driver.service("pyx-control");
  EXPECT_EQ(control.set(kUseMemory, memory.address), IoStatus::ok);
  ASSERT_TRUE(session.run_until([&] { return link.state() == LinkConversation::started; }));
  for (u32 i = 0; i < 100; ++i) EXPECT_EQ(control.command(kSendToDisplay, bytes_of(i)).status, IoStatus::ok);
  session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(received.size(), 100u);
  for (u32 i = 0; i < received.size(); ++i) EXPECT_EQ(received[i], i);
}
}  // namespace
