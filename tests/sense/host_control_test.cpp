// needs: images/sensefw_wx74
// The second generation copies data to and from the host's memory with a DMA controller, which the always-on processor
// powers. These tests check its power requests, and what happens if answers are lost or requests refused.
#include <gtest/gtest.h>

#include "host/sense/machine.h"
#include "sense/accelerometer/reports.h"
#include "soc/core/simulation_counters.h"

namespace {
using Bytes = host::SensingHost::Bytes;

struct HostControlTest : testing::Test {
  HostControlTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kOptical); });
  }
  void set_wake_mode(u8 mode) { EXPECT_EQ(host.set(kComm, 0xC1, {mode}).status, IoStatus::ok); }
  static constexpr u32 kAnswers = 20, kRequestsPerAnswer = 2;
  void talk() {
    for (u32 i = 0; i < kAnswers; ++i) ASSERT_EQ(host.get(kComm, 0xD6).data.size(), 12u);
  }

  host::SensingMachine machine{"sensefw_wx74"};
  host::SensingHost& host = machine.host;
  host::AlwaysOnProcessor& always_on = machine.always_on;
};

TEST_F(HostControlTest, RequestsDmaPowerOnlyWhileCopying) {
  talk();
  EXPECT_TRUE(always_on.power_requests.empty()) << "there is no ring yet";
  host.receive_through_ring(4096);
  talk();
  EXPECT_EQ(always_on.power_requests.size(), kRequestsPerAnswer * (1 + kAnswers))
      << "the first answer is the ring's";
  for (std::size_t i = 0; i < always_on.power_requests.size(); ++i)
    ASSERT_EQ(always_on.power_requests[i], i % 2 == 0) << i;
  EXPECT_FALSE(always_on.powers_dma);
  const Bytes status = host.get(kComm, 0x69).data;
  ASSERT_EQ(status.size(), 38u);
  EXPECT_EQ(status[0], 1);
  EXPECT_GT(status[18] + status[19], 0) << "the slowest answer took some time";
}

// The host's memory needs some time to wake.
TEST_F(HostControlTest, SleepsUntilTheHostsMemoryIsAwake) {
  host.receive_through_ring(4096);
  const soc::SimulationCounters before = soc::simulation_counters();
  talk();
  EXPECT_LT((soc::simulation_counters() - before).instructions / kAnswers, 27'000u);
}

// Each check whether the host has read its ring needs power from the always-on processor.
TEST_F(HostControlTest, RarelyChecksTheFullRingOfASleepingHost) {
  constexpr u8 kVersion = 0xD0;
  host.receive_through_ring(256);
  host.sleep_for(soc::kSecond);
  for (int i = 0; i < 20; ++i) host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kVersion});
  machine.session.run_for(soc::kSecond / 2);
  always_on.power_requests.clear();
  machine.session.run_for(soc::kSecond / 4);
  EXPECT_GT(always_on.power_requests.size(), 0u) << "the ring is full";
  EXPECT_LT(always_on.power_requests.size(), 25u);
  machine.session.run_for(soc::kSecond / 3);
  talk();
}

// While the firmware still copies an answer to the host's ring, the host announces another ring.
TEST_F(HostControlTest, AnswersInTheNewRingIfTheHostReplacesItsRing) {
  constexpr u8 kTimebase = 0xD6;
  host.receive_through_ring(4096);
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, kTimebase});
  EXPECT_NO_THROW(host.receive_through_ring(4096)) << "the host waits for the answer in the new ring";
  talk();
}

// The wake mode determines how the firmware wakes the host. In the mode kWakeByNotification (2), the DMA controller stays
// powered permanently, not only while it copies data.
TEST_F(HostControlTest, DmaControllerStaysPoweredIfTheHostSelectsWakeMode2) {
  set_wake_mode(2);
  host.receive_through_ring(4096);
  talk();
  EXPECT_EQ(always_on.power_requests, std::vector{true});
  set_wake_mode(0);
  talk();
  EXPECT_EQ(always_on.power_requests, std::vector{true}) << "mode 0 changes no vote";
  set_wake_mode(1);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_FALSE(always_on.powers_dma);
  EXPECT_EQ(host.set(kComm, 0xC1, {3}).status, IoStatus::error);
  EXPECT_EQ(host.set(kComm, 0xC1, {1, 1}), (host::SensingHost::Answer{IoStatus::bad_argument, {1, 1}}))
      << "a SET of a wrong length comes back as long as it was";
  EXPECT_EQ(host.set(kComm, 0x95, Bytes(15)).status, IoStatus::not_permitted) << "it reads nothing there";
}

TEST_F(HostControlTest, SuccessfulSetRequestsReturnNoData) {
  constexpr u8 kStrictLink = 0x6F, kClearStatistics = 0xA1, kConfirmation = 0xAA, kLevels = 0xC0;
  const struct {
    u8 report;
    Bytes data;
    IoStatus status;
    Bytes answer = {};
  } kCases[] = {{kStrictLink, {0}, IoStatus::ok},
                {kStrictLink, {2}, IoStatus::error, {2}},
                {kStrictLink, {0, 0}, IoStatus::bad_argument, {0, 0}},
                {kClearStatistics, {kTelurix, kConfirmation}, IoStatus::ok},
                {kClearStatistics, {kTelurix, 0}, IoStatus::bad_argument},
                {kClearStatistics, {8, kConfirmation}, IoStatus::error},
                {kLevels, {0, 0, 0}, IoStatus::ok},
                {kLevels, {0, 0}, IoStatus::bad_argument}};
  for (const auto& [report, data, status, answer] : kCases)
    EXPECT_EQ(host.set(kComm, report, data), (host::SensingHost::Answer{status, answer}))
        << std::hex << int{report} << ' ' << testing::PrintToString(data);
}

TEST_F(HostControlTest, ContinuesIfTheAlwaysOnProcessorRestartsBeforeItAnswers) {
  host.receive_through_ring(4096);
  always_on.lost_answers = 1;
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, 0xD6});
  ASSERT_TRUE(machine.session.run_until([&] { return !always_on.lost_answers; }));
  always_on.restart();
  talk();
}

// The DMA controller loses its power while it copies a report, so the copy never ends.
TEST_F(HostControlTest, ContinuesIfTheAlwaysOnProcessorRestartsDuringACopy) {
  host.receive_through_ring(4096);
  machine.dma.is_stuck = true;
  host.send_packet(0x11, kComm, 0, {kHidGet, 0, 1, 0, 0, 0, 0, 0, 0xD6});
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_TRUE(always_on.powers_dma);
  always_on.restart();
  machine.dma.is_stuck = false;
  machine.session.run_for(soc::kSecond);
  talk();
}

TEST_F(HostControlTest, CopiesNothingBeforeALateAnswerGrantsPower) {
  host.receive_through_ring(4096);
  host::LinkEndpoint& power_requests = always_on.links[1];
  power_requests.enable_reading(false);
  machine.chip.schedule_after(900 * soc::kMillisecond, [&] { power_requests.enable_reading(true); });
  talk();
  EXPECT_EQ(always_on.power_requests.size(), kRequestsPerAnswer * (1 + kAnswers))
      << "repeated requests would fill the link's ring";
}

TEST_F(HostControlTest, StatisticsContainTheMotionCounters) {
  constexpr u8 kStatistics = 0xA0, kPlace = 80;
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.set(kTelurix, 0x00, {6}).status, IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  always_on.lost_samples = 3;
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(host.set(kComm, kStatistics, {kComm, kPlace, 0, 0, 0}).status, IoStatus::ok);
  const auto counters = host::value_at<accel_svc_statistics>(host.get(kComm, kStatistics).data, 5);
  EXPECT_EQ(counters.gaps, 1u);
  EXPECT_EQ(counters.missed, 3u);
}

// When the host ends the heart-rate mode, the motion stream stops even if the answer that confirmed its start was lost.
TEST_F(HostControlTest, MotionStreamStopsWhenTheHeartRateModeEnds) {
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  for (const u32 lost : {1, 0, 2}) {
    always_on.lost_answers = lost;
    EXPECT_EQ(host.set(kTelurix, 0x00, {6}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(always_on.sample_period(), 10'000u) << lost;
    EXPECT_EQ(host.set(kTelurix, 0x00, {0}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(always_on.sample_period(), 0u) << lost;
  }
}

TEST_F(HostControlTest, MotionStreamContinuesUntilItsLastClientStops) {
  constexpr u8 kHeartRateMode = 0x00, kWristMotion = 0x04;
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  const struct {
    u8 report, value;
    u32 period;  // expected afterwards, in microseconds
  } kSteps[] = {{kHeartRateMode, 6, 10'000},
                {kWristMotion, 1, 10'000},
                {kHeartRateMode, 0, 10'000},
                {kWristMotion, 0, 0}};
  for (const auto& [report, value, period] : kSteps) {
    EXPECT_EQ(host.set(kTelurix, report, {value}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond);
    EXPECT_EQ(always_on.sample_period(), period) << "after report " << +report << " = " << +value;
  }
}

// A refused request to start or stop the motion stream is repeated until it is accepted.
TEST_F(HostControlTest, RepeatsRequestsForMotionDataUntilTheyAreAccepted) {
  EXPECT_EQ(host.trigger(kOptical), IoStatus::ok);
  machine.session.run_for(50 * soc::kMillisecond);
  for (const u8 mode : {6, 0}) {
    const u32 before = always_on.sample_period();
    always_on.refusal = 5;
    EXPECT_EQ(host.set(kTelurix, 0x00, {mode}).status, IoStatus::ok);
    machine.session.run_for(soc::kSecond / 2);
    EXPECT_EQ(always_on.sample_period(), before);
    always_on.refusal = 0;
    machine.session.run_for(2 * soc::kSecond);
    EXPECT_EQ(always_on.sample_period(), mode ? 10'000u : 0u);
  }
}

TEST_F(HostControlTest, RepeatsPowerRequestsUntilGranted) {
  always_on.refusal = 5;
  machine.chip.schedule_after(250 * soc::kMillisecond, [this] { always_on.refusal = 0; });
  host.receive_through_ring(4096);
  machine.session.run_for(soc::kSecond);
  EXPECT_GE(always_on.power_requests.size(), 3u);
  EXPECT_EQ(host.get(kComm, 0xD0).status, IoStatus::ok);
}
}  // namespace
