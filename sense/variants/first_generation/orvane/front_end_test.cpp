#include "sense/variants/first_generation/orvane/front_end.h"

#include <gtest/gtest.h>

#include "kernel/trace/pulvo.h"
#include "sense/front_ends/native/board.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "soc/sense/orvane.h"

namespace {
constexpr soc::Time kPeriod = soc::kSecond * 128 / 32768;

bool is_monitored;
struct Told {
  u32 flags;
  u8 slots;
  u16 period;  // in units of 1/32768 s
};
std::vector<Told> received;
u32 pause;  // microseconds that a client spends on the next frame
u8 is_saturated;
u64 off_time;  // in microseconds: how long saturation has kept the LEDs off
}  // namespace

void wdg_set_active(u32, u32 on) { is_monitored = on; }
void wdg_kick(u32) {}
void KSQ_pulvo_trace_buffer_add_user_string(const char*) {}
void perf_probe_begin(u32) {}
void perf_probe_end(u32) {}
u32 optical_off_time_bucket(u64 duration) {
  off_time = duration;
  return 0;
}
u32 comm_iface_send(u8, const void*, u32, u32) { return 0; }

namespace {
struct OrvaneTest : testing::Test {
  OrvaneTest() {
    received.clear();
    EXPECT_TRUE(front_end.start(0));
    EXPECT_TRUE(front_end.add_client({.on_frame =
                                          [](const OrvaneFrame& frame) {
                                            received.push_back({frame.flags, frame.slots, frame.period});
                                            if (pause) KSQ_scheduler_pause(std::exchange(pause, 0));
                                          },
                                      .on_restart = nullptr,
                                      .on_request = nullptr}));
    board.start_front_end(front_end);
    front_end.switch_on();
    board.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kIdle);
  }
  ~OrvaneTest() { board.end(front_end); }
  void measure() {
    EXPECT_EQ(front_end.request_start(), CommStatus::ok);
    board.run_for(10 * kPeriod);
    EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  }
  u32 count(OrvaneErrorCounter error) const { return front_end.errors.log[error]; }
  // Starts measuring in a light that saturates the photodiodes.
  void measure_too_much_light() {
    front_end.registers.set(orvane_slot_flag(0), 1);
    board.skin.daylight = 1000;
    measure();
  }

  FrontEndBoard<soc::OrvanePrimary> board{4};
  soc::OrvanePrimary& chip = board.chip;
  OrvaneFrontEnd front_end{board.sequencer, board.pins};
};

TEST_F(OrvaneTest, ClientsReceiveFramesOnlyDuringMeasurementsAndAfterRestarts) {
  EXPECT_TRUE(received.empty()) << "the first start is no restart";
  EXPECT_FALSE(is_monitored) << "a chip that rests sends no frames";
  measure();
  EXPECT_TRUE(is_monitored);
  ASSERT_GE(received.size(), 9u);
  EXPECT_TRUE(received[0].flags & kOrvaneConfigured);
  EXPECT_EQ(received.back().flags, 0u);
  EXPECT_EQ(received.back().slots, 1u);
  EXPECT_EQ(received.back().period, 128u);
  EXPECT_EQ(front_end.build_host_frame().samples[kOrvaneSampleCount - 1].photodiodes, 1u)
      << "an unused sample";
  EXPECT_EQ(front_end.request_stop(), CommStatus::ok);
  board.run_for(3 * kPeriod);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kIdle);
  EXPECT_FALSE(is_monitored);
  received.clear();
  front_end.restart();
  board.run_for(50 * soc::kMillisecond);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_TRUE(received[0].flags & kOrvaneRestarted);
}

TEST_F(OrvaneTest, ClearingTheErrorsResetsTheQueuesHighWaterMark) {
  measure();
  pause = 20'000;
  board.run_for(10 * kPeriod);
  EXPECT_GT(count(kMaxQueuedFrames), 3u);
  front_end.reset_max_queued_frames();
  front_end.errors.log[kMaxQueuedFrames] = {};
  board.run_for(10 * kPeriod);
  EXPECT_EQ(count(kMaxQueuedFrames), 1u);
}

// After the host has cleared the statistics, only further rises of the queue's high-water mark are counted.
TEST_F(OrvaneTest, CountsQueueGrowthOnlyBeyondItsPreviousMaximum) {
  SaturatingCounter& rises = front_end.errors.statistics[kQueueGrowth];
  measure();
  pause = 20'000;
  board.run_for(10 * kPeriod);
  EXPECT_EQ(rises, count(kMaxQueuedFrames));
  rises = {};
  board.run_for(10 * kPeriod);
  EXPECT_EQ(rises, 0u);
}

TEST_F(OrvaneTest, CountsAQueueOverflowInLogAndStatistics) {
  constexpr u32 kOverflowStatistic = 24;
  measure();
  pause = 200'000;  // meanwhile, more frames arrive than fit into the queue (21)
  board.run_for(soc::kSecond / 2);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  EXPECT_EQ(count(kQueueOverflows), 1u);
  EXPECT_EQ(front_end.errors.statistics[kOverflowStatistic], 1u);
}

// The power fails at different times within a frame. Clients do not receive the frames that the chip measures before
// its settings have been restored.
TEST_F(OrvaneTest, ResumesMeasuringAfterThePowerFailed) {
  measure();
  for (u32 i = 0; i < 40; ++i) {
    received.clear();
    chip.set_power(false);
    chip.set_power(true);
    board.run_for(50 * soc::kMillisecond + i * kPeriod / 40);
    ASSERT_EQ(front_end.state(), OrvaneFrontEnd::kRunning) << i;
    const auto first =
        std::ranges::find_if(received, [](const Told& t) { return t.flags & kOrvaneRestarted; });
    ASSERT_NE(first, received.end()) << i;
    EXPECT_EQ(first->flags, kOrvaneRestarted | kOrvaneConfigured | kOrvaneSettingsPending) << i;
  }
  EXPECT_EQ(count(kUnexpectedRestarts), 40u);
}

TEST_F(OrvaneTest, HostReceivesZerosIfAChipRestartInterruptsARegisterRead) {
  EXPECT_EQ(board.read_values_after_restart(front_end), std::vector<u16>{0});
}

TEST_F(OrvaneTest, WatchdogRestartsTheChipUntilItAnswers) {
  measure();
  const auto line = std::exchange(chip.frame_is_ready, [](bool) {});
  const auto watchdog_expires = [this] {
    ASSERT_TRUE(is_monitored);
    front_end.on_watchdog_timeout();
    board.run_for(100 * soc::kMillisecond);
  };
  for (u32 i = 0; i < 2; ++i) watchdog_expires();
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kOff);
  chip.frame_is_ready = line;
  watchdog_expires();
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  EXPECT_EQ(count(kResets), 3u);
}

TEST_F(OrvaneTest, RestartsAfterAWrongAnswerOrStatus) {
  measure();
  chip.wrong_answers = 1;
  board.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  EXPECT_EQ(count(kBadChecksums), 1u);
  chip.faults = kOrvaneStarted;
  board.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  EXPECT_EQ(count(kUnexpectedRestarts), 1u);
}

// While a client processes a frame, the chip already measures the next one. If the settings change at this time, this
// next frame still has the old ones, and only this frame is marked.
TEST_F(OrvaneTest, MarksTheFrameDuringWhichTheSettingsChange) {
  measure();
  const auto changed_frames = [this] {
    received.clear();
    pause = 6'000;
    board.run_for(10 * kPeriod);
    return std::ranges::count_if(received, [](const Told& t) { return t.flags & kOrvaneSettingsPending; });
  };
  front_end.saturation.set_lockout_mode(0);
  EXPECT_EQ(changed_frames(), 0);
  front_end.registers.set(orvane_slot_byte(0), 100);
  front_end.has_new_settings = true;
  EXPECT_EQ(changed_frames(), 1);
  // Another thread can set `has_new_settings` after its changed register has already been sent.
  front_end.has_new_settings = true;
  EXPECT_EQ(changed_frames(), 0);
}

TEST_F(OrvaneTest, AppliesSettingsRequestedDuringATransfer) {
  measure();
  front_end.is_direct = true;
  const auto change = [this](u32 current) {
    front_end.registers.set(orvane_slot_byte(0), current);
    EXPECT_EQ(front_end.apply_settings(), CommStatus::ok);
  };
  change(100);
  while (front_end.registers.has_changes()) board.run_for(soc::kMicrosecond);
  change(200);  // the first change is being sent
  board.run_for(3 * kPeriod);
  EXPECT_FALSE(front_end.registers.has_changes());
}

// Shortly after the LEDs are switched on, saturation is normal.
TEST_F(OrvaneTest, IgnoresSaturationShortlyAfterARestart) {
  measure_too_much_light();
  const u32 before = count(kMonitoredSlotSaturations);
  EXPECT_GT(before, 0u);
  received.clear();
  chip.set_power(false);
  chip.set_power(true);
  while (received.size() < 2) board.run_for(kPeriod / 4);
  EXPECT_EQ(count(kMonitoredSlotSaturations), before);
  board.run_for(5 * kPeriod);
  EXPECT_GT(count(kMonitoredSlotSaturations), before);
}

// Two successive frames get a faulty status: a frame with measurements, and then the frame with which the chip reports
// its restart.
TEST_F(OrvaneTest, RestartsTheChipAgainIfItsRestartReportsAFault) {
  measure();
  front_end.injections.status12 = 2;
  board.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kRunning);
  EXPECT_EQ(count(kUnknownStatusBit12), 2u);
  EXPECT_EQ(count(kResets), 2u);
}

TEST_F(OrvaneTest, ReportsTheEndOfSaturationWhenTheChipStops) {
  constexpr u32 kOnlyReports = 0;
  front_end.saturation.set_lockout_mode(kOnlyReports);
  front_end.saturation.on_changed = [](u64, u8 on) { is_saturated = on; };
  measure_too_much_light();
  EXPECT_TRUE(is_saturated);
  EXPECT_EQ(front_end.request_stop(), CommStatus::ok);
  board.run_for(5 * kPeriod);
  EXPECT_FALSE(is_saturated);
}

// The LEDs of watched slots are on while the chip monitors them for saturation.
TEST_F(OrvaneTest, LedsStayOffAfterSaturationUntilTheLockOutIsReleased) {
  OrvaneSaturation& saturation = front_end.saturation;
  const auto leds_are_on = [&] {
    board.run_for(10 * kPeriod);
    return saturation.is_monitored();
  };
  saturation.set_lockout_mode(0);
  saturation.trips = true;
  measure_too_much_light();
  EXPECT_FALSE(leds_are_on());
  board.skin.daylight = 0;
  saturation.set_lockout_mode(0);
  EXPECT_FALSE(leds_are_on());
  saturation.is_blocked = true;
  EXPECT_EQ(saturation.release_lockout(1), CommStatus::failed);
  EXPECT_FALSE(leds_are_on());
  saturation.is_blocked = false;
  EXPECT_EQ(saturation.release_lockout(1), CommStatus::ok);
  EXPECT_TRUE(leds_are_on());
  EXPECT_EQ(front_end.errors.statistics[kLedRestorations], 1u);
  EXPECT_NEAR(off_time, 40 * kPeriod / soc::kMicrosecond, 10 * kPeriod / soc::kMicrosecond);
  EXPECT_EQ(saturation.release_lockout(0), CommStatus::ok);
  EXPECT_TRUE(leds_are_on());
  EXPECT_EQ(front_end.errors.statistics[kLedRestorations], 1u) << "the LEDs were on";
}

// A chip that continues to measure when it should stop.
struct StubbornChip : soc::OrvanePrimary {
  using soc::OrvanePrimary::OrvanePrimary;
  bool goes_on = false;

 private:
  bool is_run_requested() const override { return goes_on || get(0, kOrvaneRunBit.address) & 1; }
  bool is_register_latched_per_frame(u32) const override { return !goes_on; }
};

TEST(OrvaneThatKeepsMeasuring, ReceivesTheStopCommandAgain) {
  FrontEndBoard<StubbornChip> board{4};
  OrvaneFrontEnd front_end{board.sequencer, board.pins};
  ASSERT_TRUE(front_end.start(0));
  board.start_front_end(front_end);
  front_end.switch_on();
  board.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(front_end.request_start(), CommStatus::ok);
  board.run_for(10 * kPeriod);
  board.chip.goes_on = true;
  EXPECT_EQ(front_end.request_stop(), CommStatus::ok);
  board.run_for(50 * kPeriod);
  EXPECT_EQ(front_end.errors.log[kUnconfirmedChipStops], 2u);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kStopping);
  board.end(front_end);
}

// Lists the registers that the firmware writes.
struct RecordingChip : soc::OrvanePrimary {
  using soc::OrvanePrimary::OrvanePrimary;
  mutable std::vector<u32> written;

 private:
  bool is_register_latched_per_frame(u32 place) const override {
    written.push_back(place);
    return true;
  }
};

// In direct mode, the host can apply its settings while the firmware still sets the chip up.
TEST(OrvaneInDirectMode, ReceivesAllSettingsAfterItsSetUp) {
  constexpr u32 kSetUp = 0x2E;  // the register that is written when the set-up begins and ends
  FrontEndBoard<RecordingChip> board{4};
  OrvaneFrontEnd front_end{board.sequencer, board.pins};
  ASSERT_TRUE(front_end.start(0));
  front_end.is_direct = true;
  board.start_front_end(front_end);
  front_end.switch_on();
  const std::vector<u32>& written = board.chip.written;
  while (!std::ranges::count(written, kSetUp)) board.run_for(100 * soc::kMicrosecond);
  EXPECT_EQ(front_end.apply_settings(), CommStatus::ok);
  ASSERT_EQ(std::ranges::count(written, kSetUp), 1);
  board.run_for(50 * soc::kMillisecond);
  ASSERT_EQ(std::ranges::count(written, kSetUp), 2);
  const auto end_of_set_up = std::find(written.rbegin(), written.rend(), kSetUp).base();
  EXPECT_EQ(written.end() - end_of_set_up, std::ssize(kOrvaneRegisters));
  board.end(front_end);
}

TEST(OrvaneOfRevision0, StartsUp) {
  FrontEndBoard<soc::OrvanePrimary> board{4};
  board.chip.revision = 0;
  OrvaneFrontEnd front_end{board.sequencer, board.pins};
  ASSERT_TRUE(front_end.start(0));
  board.start_front_end(front_end);
  front_end.switch_on();
  board.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), OrvaneFrontEnd::kIdle);
  EXPECT_EQ(front_end.errors.log[kFailedBringUps], 0u);
  board.end(front_end);
}
}  // namespace
