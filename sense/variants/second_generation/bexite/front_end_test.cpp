#include "sense/variants/second_generation/bexite/front_end.h"

#include <gtest/gtest.h>

#include "kernel/trace/pulvo.h"
#include "sense/front_ends/native/board.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/interfaces/probes.h"
#include "sense/platform/timebase.h"
#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/supply.h"
#include "soc/sense/bexite.h"

constinit PinController always_on_pins{{0x3000'0000, soc::Pins::kRegisterWindowSize},
                                       {}};  // always-on pins of the board

namespace {
constexpr soc::Time kPeriod = soc::kSecond * 512 / 32768;

bool is_watched;
std::vector<u32> received;  // the flags of each frame
}  // namespace

void wdg_set_active(u32, u32 on) { is_watched = on; }
void wdg_kick(u32) {}
void KSQ_pulvo_trace_buffer_add_user_string(const char*) {}
void perf_probe_begin(u32) {}
void perf_probe_end(u32) {}
u32 optical_off_time_bucket(u64) { return 0; }
u32 comm_iface_send(u8, const void*, u32, u32) { return 0; }

namespace {
struct BexiteFrontEndTest : testing::Test {
  BexiteFrontEndTest() {
    received.clear();
    std::ranges::fill(_bexite_pri_error_log, SaturatingCounter());
    EXPECT_EQ(KSQ_dev_map_registers(&always_on_pins), KSQ_ST_OK);
    EXPECT_TRUE(front_end.start(0));
    EXPECT_TRUE(front_end.add_client({.on_frame = [](const bexite_frame_record* record, bool) -> u32 {
                                        received.push_back(+record->flags);
                                        return 0;
                                      },
                                      .on_restart = []() -> u32 { return 0; }}));
    board.start_front_end(front_end);
    front_end.switch_on();
    board.run_for(50 * soc::kMillisecond);
    EXPECT_EQ(front_end.state(), BexiteFrontEnd::kIdle);
    ignore(bexite_pri_set_period(0, 512));
    ignore(bexite_pri_set_slot_count(0, 1));
  }
  ~BexiteFrontEndTest() { board.end(front_end); }
  void measure() {
    front_end.request_start(0);
    board.run_for(10 * kPeriod);
    EXPECT_EQ(front_end.state(), BexiteFrontEnd::kRunning);
  }

  FrontEndBoard<soc::Bexite> board{3, 44};
  soc::Bexite& chip = board.chip;
  BexiteFrontEnd front_end{board.sequencer};
};

TEST_F(BexiteFrontEndTest, RunsWhileAnyMeasurementIsRequested) {
  EXPECT_FALSE(is_watched) << "a chip that rests sends no frames";
  measure();
  EXPECT_TRUE(is_watched);
  EXPECT_GE(received.size(), 9u);
  front_end.request_start(1);
  front_end.request_stop(0);
  board.run_for(5 * kPeriod);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kRunning);
  front_end.request_stop(1);
  board.run_for(5 * kPeriod);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kIdle);
  EXPECT_FALSE(is_watched);
}

// The host starts the chip again before the chip has confirmed that it has stopped.
TEST_F(BexiteFrontEndTest, HostCanRestartMeasuringBeforeTheChipHasStopped) {
  measure();
  front_end.is_direct = true;
  front_end.request_stop(0);
  EXPECT_EQ(front_end.apply_settings(), CommStatus::ok);
  while (front_end.state() == BexiteFrontEnd::kRunning) board.run_for(kPeriod / 10);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kStopping);
  front_end.request_start(0);
  board.run_for(5 * kPeriod);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kRunning);
}

// The power fails at different times within a frame.
TEST_F(BexiteFrontEndTest, ResumesMeasuringAfterThePowerFailed) {
  measure();
  for (u32 i = 0; i < 40; ++i) {
    received.clear();
    chip.set_power(false);
    chip.set_power(true);
    board.run_for(100 * soc::kMillisecond + i * kPeriod / 40);
    ASSERT_EQ(front_end.state(), BexiteFrontEnd::kRunning) << i;
    EXPECT_EQ(
        std::ranges::count_if(received, [](u32 flags) { return flags & bexite_frame_record::kRestarted; }), 1)
        << i;
  }
}

// A restart can interrupt the chip's start before all changes of the registers for its steps have been sent.
TEST_F(BexiteFrontEndTest, StartsAgainAfterAnInterruptedStart) {
  constexpr RegisterField kTakeNextStartStep{0, 0x27, 1, 1};
  bexite_regs.set(kTakeNextStartStep, 1);
  front_end.restart();
  board.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kIdle);
}

// Frames that arrive during the chip's start are no measurements, so they do not end the saturation.
TEST_F(BexiteFrontEndTest, DoesNotReportTheEndOfSaturationWhileTheChipRestarts) {
  constexpr u32 kGreen = 4;
  constexpr u8 kCutsSupply = 1;
  for (const u32 supply_pin : {45, 103})
    ASSERT_EQ(always_on_pins.configure(supply_pin, KSQ_PIN_OUTPUT, nullptr), KSQ_ST_OK);
  static std::vector<u8> states;
  states.clear();
  bexite_pri_event_hook = [](u8 is_saturated) { states.push_back(is_saturated); };
  EXPECT_TRUE(bexite_supply.limits.set(4096, 255));
  EXPECT_EQ(bexite_pri_set_run_state(kCutsSupply), CommStatus::ok);
  ignore(bexite_pri_set_selector_field(0, kGreen));
  board.skin.daylight = 1;
  measure();
  EXPECT_EQ(states, std::vector<u8>{1});
  chip.set_power(false);
  chip.set_power(true);
  board.run_for(200 * soc::kMillisecond);
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kRunning);
  EXPECT_EQ(states, std::vector<u8>{1});
}

TEST_F(BexiteFrontEndTest, LogAndStatisticsContainTheQueuesHighWaterMark) {
  measure();
  EXPECT_EQ(_bexite_pri_error_log[kMaxQueuedFrames], 1u);
  EXPECT_EQ(bexite_error_statistic(kMaxQueuedFrames), 1u);
}

TEST_F(BexiteFrontEndTest, ReadsOnlyExistingRegisters) {
  u16 values[10];
  EXPECT_EQ(front_end.read_registers(246, values), CommStatus::ok);
  EXPECT_EQ(front_end.read_registers(247, values), CommStatus::failed);
}

TEST_F(BexiteFrontEndTest, HostReceivesZerosIfAChipRestartInterruptsARegisterRead) {
  EXPECT_EQ(board.read_values_after_restart(front_end), std::vector<u16>{0});
}

TEST_F(BexiteFrontEndTest, WatchdogRestartsTheChipUntilItAnswers) {
  measure();
  const auto line = std::exchange(chip.frame_is_ready, [](bool) {});
  for (u32 i = 0; i < 3; ++i) {
    ASSERT_TRUE(is_watched);
    if (i == 2) chip.frame_is_ready = line;
    front_end.on_watchdog_timeout();
    board.run_for(100 * soc::kMillisecond);
  }
  EXPECT_EQ(front_end.state(), BexiteFrontEnd::kRunning);
  EXPECT_EQ(_bexite_pri_error_log[kFrameTimeouts], 3u);
}
}  // namespace
