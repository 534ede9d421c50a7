#include "sense/skin_contact/vandrel/vandrel.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "sense/optical/algorithm.h"
#include "sense/optical/settings.h"
#include "sense/optical/votes.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/skin_contact/vandrel/vandrel_cycle.h"

namespace {
constexpr u64 kSecond = 24'000'000, kHour = 3600 * kSecond;
u8 running;
bool is_complete;
bool refuses_switches;
std::vector<u8> sent;
u64 last_duration;  // of the latest episode that has ended, in ticks
u32 motion_reports;

struct SlowMeasurements : ::testing::Test {
  SlowMeasurements() {
    running = 18;
    is_complete = refuses_switches = false;
    sent.clear();
    vandrel_settings = {};
    vandrel_scheduler.start();
  }
  // Simulates ten frames per second. Each contains a summary of the latest movement and eight samples of it.
  void wear(u32 seconds, s32 tilt = -60'000) {
    std::vector<MotionSample> motion(9, MotionSample{.present = 1, .z = tilt});
    const std::vector<OpticalSample> samples(1);
    FrameContext context;
    for (u32 i = 0; i < 10 * seconds; ++i) {
      context.running = 1u << running;
      head.time += kSecond / 10;
      if (shakes)
        for (u32 k = 0; k < motion.size(); ++k) motion[k].x = k % 2 ? 65'536 : 0;
      vandrel_scheduler.process_companion({head, samples, {}, motion, 0, context});
    }
  }
  FrameSection head{.time = 10 * kHour};
  bool shakes = false;
};
}  // namespace

VandrelSettings vandrel_settings;
bool vandrel_window_is_complete() { return is_complete; }
void vandrel_report_motion(const WristMotion&) { ++motion_reports; }
bool vandrel_send_episode_report(const void* report, u32) {
  const u8* const bytes = static_cast<const u8*>(report);
  sent.push_back(bytes[0]);
  if (bytes[0] == 0x93) std::memcpy(&last_duration, bytes + 4, sizeof last_duration);
  return true;
}
void comm_wake_host(u8) {}
u32 hw_arbiter_client_vote(u32) { return 0; }
u32 hw_arbiter_client_unvote(u32) { return 0; }
u32 optical_alg_switch_request(u8, u8 enable, u8 disable) {
  constexpr u32 kBusy = 5;
  if (refuses_switches) return kBusy;
  EXPECT_EQ(disable, running);
  running = enable;
  return 0;
}

TEST_F(SlowMeasurements, BeginWhenTheWristHasBeenStillLongEnough) {
  shakes = true;
  wear(60);
  EXPECT_EQ(running, 18);
  shakes = false;
  wear(60, 60'000);  // the watch is still, but faces down
  EXPECT_EQ(running, 18);
  wear(27);
  EXPECT_EQ(running, 18);
  wear(4);
  EXPECT_EQ(running, 16);
  is_complete = true;
  wear(1);
  EXPECT_EQ(running, 18);
  EXPECT_EQ(sent, (std::vector<u8>{0x92, 0x93}));
}

TEST_F(SlowMeasurements, HostRequestsOverrideTheMinimumInterval) {
  vandrel_settings.episodes = {.last_but_one = head.time, .anchor = head.time};
  wear(45 * 60);
  EXPECT_EQ(running, 18);
  vandrel_settings.auto_start = {1, 10};
  wear(9);
  EXPECT_EQ(running, 18);
  wear(2);
  EXPECT_EQ(running, 16);
  EXPECT_EQ(vandrel_settings.auto_start.on, 0);
}

TEST_F(SlowMeasurements, StartDelayBeginsAgainWhenTheSchedulerRestarts) {
  vandrel_settings.auto_start = {1, 10};
  wear(9);
  vandrel_scheduler.stop();
  vandrel_scheduler.start();
  wear(9);
  EXPECT_EQ(running, 18);
  wear(2);
  EXPECT_EQ(running, 16);
}

// The host can replace the frames' times by times of its own clock. The times of previous episodes, which it also sets,
// then refer to the same clock.
TEST_F(SlowMeasurements, IntervalBetweenMeasurementsFollowsTheHostsClock) {
  constexpr u64 kNow = 3 * kHour;
  optical_settings.report_clock = {.is_host_time = 1, .base = kNow};
  optical_settings.has_new_base = true;
  vandrel_settings.episodes.anchor = kNow;
  wear(29 * 60);
  EXPECT_EQ(running, 18);
  wear(2 * 60);
  EXPECT_EQ(running, 16);
  optical_settings.report_clock = {};
}

// At the end of an episode, the scheduler switches to another algorithm. The optical software may refuse that for some
// frames, during which the host may request an episode.
TEST_F(SlowMeasurements, ReportTheirEndOnlyOnce) {
  vandrel_settings.auto_start = {1, 0};
  wear(1);
  ASSERT_EQ(running, 16);
  is_complete = refuses_switches = true;
  wear(1);
  vandrel_settings.auto_start = {1, 0};
  wear(1);
  refuses_switches = false;
  wear(1);
  EXPECT_EQ(running, 18);
  EXPECT_EQ(sent, (std::vector<u8>{0x92, 0x93}));
}

// The host may set its time, or correct it, while the scheduler waits or measures.
TEST_F(SlowMeasurements, StartAndEndOnTimeDespiteChangesOfTheHostsClock) {
  const auto set_time = [](u64 time) {
    optical_settings.report_clock = {.is_host_time = 1, .base = time};
    optical_settings.has_new_base = true;
  };
  vandrel_settings.auto_start = {1, 10};
  wear(5);
  set_time(1000 * kHour);
  wear(4);
  EXPECT_EQ(running, 18);
  wear(2);
  EXPECT_EQ(running, 16);
  set_time(kHour);
  wear(20);
  is_complete = true;
  wear(1);
  EXPECT_EQ(running, 18);
  EXPECT_NEAR(static_cast<double>(last_duration) / kSecond, 21, 1);
  optical_settings.report_clock = {};
}

// The scheduler sends motion reports only between episodes. During an episode, the measurement algorithm sends them.
TEST_F(SlowMeasurements, SchedulerSendsNoMotionReportsDuringAMeasurement) {
  vandrel_settings.reports_motion = 1;
  vandrel_settings.auto_start = {1, 0};
  wear(1);
  ASSERT_EQ(running, 16);
  motion_reports = 0;
  wear(60);
  EXPECT_EQ(motion_reports, 0u);
}

TEST(SlowMeasurementRows, SmoothedAndUnsmoothedLightHaveTheSameDelay) {
  VandrelCycle cycle;
  cycle.begin(true);
  std::vector<VandrelMeasurementRow> rows;
  for (s32 row = 0; row < 20; ++row) {
    for (u32 sample = 0; sample < 4; ++sample)
      for (u16 code = 0; code < 52; ++code) cycle.add(code, {100, 1100 + 10 * row}, true);
    ASSERT_TRUE(cycle.is_complete());
    cycle.finish(&rows.emplace_back());
    EXPECT_FALSE(cycle.is_complete());
  }
  EXPECT_EQ(+rows[0].infrared[3], -1000 * 256);
  EXPECT_EQ(+rows[3].infrared[3], -1000 * 256);
  EXPECT_EQ(+rows[4].infrared[3], -1010 * 256);
  EXPECT_EQ(+rows[19].plain[0], -1190 * 256);
  EXPECT_EQ(+rows[19].plain_dark[0], 100 * 256);
  EXPECT_NEAR(rows[19].red[5] / 256., -1157, 3);  // smoothing delays the value by about three rows
  EXPECT_NEAR(rows[19].pulse[2] / 256., -1155, 8);
}

TEST(SlowMeasurementRows, ContainThePlainLightOfTheirLastFrame) {
  VandrelCycle cycle;
  cycle.begin(true);
  for (s32 frame = 1; frame <= 4; ++frame)
    for (u16 code = 0; code < 52; ++code) cycle.add(code, {10 * frame, frame}, true);
  VandrelMeasurementRow row;
  cycle.finish(&row);
  EXPECT_EQ(+row.plain_dark[3], 40 * 256);
  EXPECT_EQ(+row.plain[3], 36 * 256);
}

TEST(SlowMeasurementRows, UpTo16IncompleteRowsAreAccepted) {
  constexpr u32 kMaxIncompleteRows = 16;
  VandrelCycle cycle;
  cycle.begin(false);
  const auto row_with = [&](u32 missing) {
    VandrelMeasurementRow row;
    for (u32 i = 0; !cycle.is_complete(); ++i)
      for (u16 code = 0; code < 52; ++code) cycle.add(code, {0, 50}, code >= missing || i);
    cycle.finish(&row);
  };
  for (u32 i = 0; i < kMaxIncompleteRows; ++i) {
    row_with(52);
    row_with(0);
  }
  EXPECT_FALSE(cycle.has_too_many_incomplete_rows());
  row_with(1);
  EXPECT_TRUE(cycle.has_too_many_incomplete_rows());
}

TEST(SlowMeasurementRows, ContainThePulseAsMeasuredIfItIsSlow) {
  VandrelCycle cycle;
  cycle.begin(false);
  for (u32 i = 0; i < 2; ++i)
    for (u16 code = 0; code < 52; ++code) cycle.add(code, {100, 1100}, true);
  ASSERT_TRUE(cycle.is_complete());
  VandrelMeasurementRow row;
  cycle.finish(&row);
  for (const s32 value : row.pulse) EXPECT_EQ(value, -1000 * 256);
}
