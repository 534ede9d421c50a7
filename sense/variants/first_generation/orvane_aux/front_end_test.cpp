#include "sense/variants/first_generation/orvane_aux/front_end.h"

#include <gtest/gtest.h>

#include "kernel/trace/pulvo.h"
#include "sense/front_ends/native/board.h"
#include "sense/kelsund/settings.h"
#include "soc/sense/orvane_auxiliary.h"

namespace {
bool is_monitored;
struct Told {
  u32 flags, samples;
};
std::vector<Told> received;
std::vector<u64> times;  // of all samples, in ticks
}  // namespace

KelsundSettings kelsund_settings;
u32 kelsund_iface_send(const void*, u32) { return 0; }
void wdg_set_active(u32, u32 on) { is_monitored = on; }
void wdg_kick(u32) {}
void KSQ_pulvo_trace_buffer_add_user_string(const char*) {}

namespace {
struct AuxiliaryTest : testing::Test {
  AuxiliaryTest() {
    received.clear();
    times.clear();
    EXPECT_TRUE(front_end.start(0));
    board.start_front_end(front_end);
  }
  ~AuxiliaryTest() { board.end(front_end); }
  void switch_on() {
    front_end.switch_on();
    board.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kIdle);
  }
  void stream() {
    EXPECT_EQ(front_end.request(kAuxStreaming), CommStatus::ok);
    board.run_for(soc::kSecond);
    EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kStreaming);
  }

  FrontEndBoard<soc::OrvaneAuxiliary> board{5};
  AuxiliaryFrontEnd front_end{board.sequencer,
                              board.pins,
                              {.on_record =
                                   [](const kelsund_record& record) {
                                     received.push_back({record.flags, record.count});
                                     for (u32 i = 0; i < record.count; ++i)
                                       times.push_back(record.samples[i].time);
                                   },
                               .on_restart = [] {},
                               .is_time_sync_lost = nullptr}};
};

TEST_F(AuxiliaryTest, StreamsUntilStopped) {
  switch_on();
  EXPECT_TRUE(received.empty());
  stream();
  ASSERT_GT(received.size(), 28u);
  for (const Told& record : received) EXPECT_EQ(record.samples, kAuxSampleCount);
  for (std::size_t i = 1; i < times.size(); ++i)
    EXPECT_NEAR(static_cast<double>(times[i] - times[i - 1]), 24e6 / 512, 1000) << i;
  EXPECT_EQ(front_end.request(kAuxSingleMeasurement), CommStatus::failed);
  EXPECT_EQ(front_end.request(kAuxStopped), CommStatus::ok);
  board.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kIdle);
  EXPECT_FALSE(is_monitored);
}

TEST_F(AuxiliaryTest, RestartsTheChipOnlyAfterTheSecondBadFrame) {
  switch_on();
  stream();
  for (const u32 restarts : {0, 1}) {
    const u32 before = front_end.errors.log[kAuxResets];
    board.chip.faults = 1 << 2;
    board.run_for(200 * soc::kMillisecond);
    EXPECT_EQ(front_end.errors.log[kAuxResets], before + restarts);
    EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kStreaming);
  }
  EXPECT_EQ(front_end.errors.log[kUnknownAuxStatusBit2], 2u);
}

TEST_F(AuxiliaryTest, ResumesStreamingAfterThePowerFailed) {
  switch_on();
  stream();
  for (u32 i = 0; i < 20; ++i) {
    received.clear();
    board.chip.set_power(false);
    board.chip.set_power(true);
    board.run_for(200 * soc::kMillisecond + i * soc::kMillisecond * 3 / 2);
    ASSERT_EQ(front_end.state(), AuxiliaryFrontEnd::kStreaming) << i;
    ASSERT_FALSE(received.empty());
    EXPECT_TRUE(received[0].flags & kKelsundRestarted) << i;
  }
}

// If the chip fails while a stream ends, the clients must still receive the stream's last record, even if the chip
// fails again during its set-up.
TEST_F(AuxiliaryTest, SendsTheLastRecordEvenIfTheChipFailsWhileStopping) {
  switch_on();
  stream();
  EXPECT_EQ(front_end.request(kAuxStopped), CommStatus::ok);
  board.chip.set_power(false);
  board.chip.set_power(true);
  while (front_end.state() != AuxiliaryFrontEnd::kIdle) board.run_for(soc::kMicrosecond);
  received.clear();
  board.chip.wrong_answers = 1;
  board.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(front_end.errors.log[kAuxBadChecksums], 1u);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_TRUE(received[0].flags & kKelsundRestarted);
}

// The chip's restart is reported with the first record after it, even if this record arrives much later.
TEST_F(AuxiliaryTest, FirstRecordAfterAChipRestartReportsTheRestart) {
  switch_on();
  board.chip.set_power(false);
  board.chip.set_power(true);
  board.run_for(200 * soc::kMillisecond);
  EXPECT_TRUE(received.empty());
  stream();
  ASSERT_GT(received.size(), 1u);
  EXPECT_TRUE(received[0].flags & kKelsundRestarted);
  EXPECT_EQ(received[0].samples, kAuxSampleCount);
  EXPECT_FALSE(received[1].flags & kKelsundRestarted);
}

// Both front ends share their power pin, so the chip may have signalled its start before this front end was switched
// on.
TEST_F(AuxiliaryTest, StartsIfTheChipAlreadyHadPower) {
  EXPECT_EQ(board.pins.set_level(AuxiliaryFrontEnd::kPowerPin, 1), KSQ_ST_OK);
  board.run_for(soc::kSecond);
  switch_on();
  stream();
}

TEST_F(AuxiliaryTest, DiscardsUndeliveredRegisterValuesWhenTheChipRestarts) {
  switch_on();
  EXPECT_EQ(board.read_values_after_restart(front_end), std::vector<u16>{});
}

TEST_F(AuxiliaryTest, WatchdogRestartsTheChipUntilItAnswers) {
  switch_on();
  stream();
  const auto line = std::exchange(board.chip.frame_is_ready, [](bool) {});
  for (u32 i = 0; i < 3; ++i) {
    board.run_for(100 * soc::kMillisecond);
    ASSERT_TRUE(is_monitored);
    if (i == 2) board.chip.frame_is_ready = line;
    front_end.on_watchdog_timeout();
  }
  board.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kStreaming);
}

// Both front ends share their power pin. If this chip is defective, the firmware must stop restarting it, since the
// other front end could never measure.
TEST_F(AuxiliaryTest, StopsRestartingADefectiveChip) {
  switch_on();
  stream();
  const auto line = board.chip.frame_is_ready;
  const auto run = [&](u32 timeouts) {
    for (u32 i = 0; i < timeouts; ++i) {
      board.run_for(200 * soc::kMillisecond);
      if (is_monitored) front_end.on_watchdog_timeout();
    }
    board.run_for(200 * soc::kMillisecond);
  };
  for (const bool is_silent : {true, false}) {
    SCOPED_TRACE(is_silent);
    for (const u32 timeouts : {1, 10}) {
      const u32 before = front_end.errors.log[kAuxResets];
      board.chip.wrong_answers = 1000;
      if (is_silent) board.chip.frame_is_ready = [](bool) {};
      run(timeouts);
      EXPECT_LT(front_end.errors.log[kAuxResets], before + 10);
      EXPECT_EQ(is_monitored, timeouts == 1) << "it restarts the chip again";
      board.chip.wrong_answers = 0;
      board.chip.frame_is_ready = line;
      if (timeouts > 1) {  // the other front end restarts both chips
        board.chip.set_power(false);
        board.chip.set_power(true);
      }
      run(1);
      EXPECT_EQ(front_end.state(), AuxiliaryFrontEnd::kStreaming);
    }
  }
}
}  // namespace
