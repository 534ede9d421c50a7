// needs: sense/heart_rate/algorithms/scheduler.cpp
#include "sense/heart_rate/scheduler/scheduler.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>

#include "sense/accelerometer/accelerometer.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/native/reports.h"
#include "sense/heart_rate/scheduler/scheduler_config.h"
#include "sense/optical/algorithm.h"

namespace {
constexpr u64 kSecond = 24'000'000;
u8 running, refusal;
TachogramSettings preset;
std::vector<MeasurementStart> starts;
std::vector<MeasurementEnd> ends;
std::vector<BulkRecordType> records;

struct HeartRateSchedulerTest : ::testing::Test {
  HeartRateSchedulerTest() {
    running = 1;
    refusal = 0;
    reports.clear();
    starts.clear();
    ends.clear();
    heart_rate_history = HeartRateHistory();
    scheduler.start();
  }

  void run_arbiter(u32 results) {
    for (u32 i = 0; i < results && running == 1; ++i) {
      result.time += 5 * kSecond;
      result.elapsed += 5 * kSecond;
      scheduler.step({.kind = kContinuousMeasurement, .result = &result, .frame_time = result.time});
    }
  }
  void run_measurement(MeasurementKind kind, u32 seconds, u32 units = 1) {
    for (u32 i = 1; i <= seconds && running != 1; ++i) {
      result.time += kSecond;
      scheduler.step({.kind = kind,
                      .elapsed = i * units,
                      .result = nullptr,
                      .frame_time = result.time,
                      .sample_period = kSecond});
    }
  }
  void allow_checks() {
    scheduler.state.allows_checks = 1;
    scheduler.state.check_budget = 1000;
  }

  HeartRateScheduler scheduler;
  ArbiterResult result{
      .kind = 0, .time = 1000 * kSecond, .heart_rate = 60, .confidence = 200, .valid = 1, .wear_score = 255};
};
}  // namespace

constinit const SchedulerConfig kSchedulerConfig{};
void accel_svc_post(u32) {}
void tachogram_configure_params(const TachogramSettings& settings) { preset = settings; }
void drossel_reset_elapsed_seconds() {}
u32 drossel_elapsed_seconds() { return 0; }
u32 tachogram_elapsed_time() { return 0; }
ArbiterResult arbiter_result;
u32 optical_alg_switch_request(u8, u8 enable, u8 disable) {
  EXPECT_EQ(disable, running);
  if (!refusal) running = enable;
  return refusal;
}
u32 telurix_bulk_send(BulkRecordType type, u64, const void*, u32) {
  records.push_back(type);
  return 0;
}
void telurix_episode_start_report(const MeasurementStart& start) { starts.push_back(start); }
void telurix_episode_end_report(const MeasurementEnd& end) { ends.push_back(end); }

TEST_F(HeartRateSchedulerTest, MeasuresLongerAtRestAndThenPausesForHours) {
  scheduler.telurix_spot_select(1);
  scheduler.set_spot_measurement_period(300);
  run_arbiter(13);
  // 13 results take 65 seconds. Spot measurements begin after 66 seconds at the earliest.
  EXPECT_EQ(running, 1);
  run_arbiter(1);
  ASSERT_EQ(running, 2);
  EXPECT_EQ(starts.back().code, 2u);
  EXPECT_EQ(preset.max_beats_per_minute, 200);
  run_measurement(kTachogramSpotMeasurement, 59, 256);
  EXPECT_TRUE(ends.empty());
  run_measurement(kTachogramSpotMeasurement, 60, 256);
  EXPECT_EQ(running, 1);
  EXPECT_EQ(ends.back().duration, 60 * kSecond);
  EXPECT_EQ(preset.max_beats_per_minute, 150);
  run_arbiter(3600 / 5 - 60);
  EXPECT_EQ(running, 1);
  run_arbiter(60);
  EXPECT_EQ(running, 2);
  EXPECT_EQ(starts.back().code, 1u);
}

TEST_F(HeartRateSchedulerTest, FirstSpotMeasurementsAreAtLeastOnePeriodApart) {
  constexpr u32 kMinutes = 10;
  const auto begin = [&] {
    scheduler.telurix_spot_select(1);
    scheduler.set_spot_measurement_period(60 * kMinutes);
  };
  begin();
  run_arbiter(14);
  ASSERT_EQ(running, 2);
  run_measurement(kTachogramSpotMeasurement, 60, 256);
  ASSERT_EQ(running, 1);
  begin();
  run_arbiter(60 * kMinutes / 5 - 1);
  EXPECT_EQ(running, 1);
  run_arbiter(1);
  EXPECT_EQ(running, 2);
}

TEST_F(HeartRateSchedulerTest, WaitsUntilTheWearerIsStillAndOpticsAreReady) {
  scheduler.telurix_spot_select(2);
  result.motion_count = 3;
  run_arbiter(100);
  EXPECT_EQ(running, 1);
  result.motion_count = 0;
  refusal = 5;
  run_arbiter(10);
  EXPECT_EQ(running, 1);
  refusal = 0;
  run_arbiter(1);
  EXPECT_EQ(running, 19);
  EXPECT_EQ(starts.back().code, 64u);
  run_measurement(kDrosselSpotMeasurement, 32);
  scheduler.stop();
  ASSERT_EQ(ends.size(), 1u);
  EXPECT_EQ(ends[0].duration, 32 * kSecond / 256) << "in the Tachogram's unit";
}

// The pause before the next spot measurement depends on how long the algorithms have measured, which they count in
// different units.
TEST_F(HeartRateSchedulerTest, AddsUpMeasurementTimeOfDifferentAlgorithms) {
  const auto measure = [&](u8 selection, MeasurementKind kind, u32 seconds, u32 units) {
    scheduler.telurix_spot_select(selection);
    scheduler.force({.kind = kTachogramSpotMeasurement, .delay = 0});
    run_arbiter(1);
    run_measurement(kind, seconds, units);
  };
  const auto interrupt = [&] {
    scheduler.stop();
    running = 1;
    scheduler.start();
  };
  measure(1, kTachogramSpotMeasurement, 30, 256);
  interrupt();
  measure(2, kDrosselSpotMeasurement, 30, 1);
  EXPECT_EQ(scheduler.state.spot_measured, 60);
  interrupt();
  const u64 due = scheduler.state.next_spot_measurement;
  measure(1, kTachogramSpotMeasurement, 60, 256);
  EXPECT_EQ(scheduler.state.next_spot_measurement - due, 2 * 3600 * kSecond);
}

TEST_F(HeartRateSchedulerTest, ReportsTheEndOfAMeasurementOnlyOnce) {
  for (const u8 kind : {1, 2}) {
    ends.clear();
    scheduler.telurix_spot_select(kind);
    scheduler.force({.kind = kTachogramSpotMeasurement, .delay = 0});
    run_arbiter(1);
    ASSERT_NE(running, 1);
    refusal = 5;
    const bool is_tachogram = kind == 1;
    run_measurement(is_tachogram ? kTachogramSpotMeasurement : kDrosselSpotMeasurement, 62,
                    is_tachogram ? 256 : 1);
    EXPECT_EQ(ends.size(), 1u);
    EXPECT_EQ(scheduler.state.spot_measured, 0);
    refusal = 0;
    run_measurement(is_tachogram ? kTachogramSpotMeasurement : kDrosselSpotMeasurement, 1);
    EXPECT_EQ(running, 1);
  }
}

TEST_F(HeartRateSchedulerTest, MeasuresDuringHeartRateGapsOnlyWithinTheTimeBudget) {
  result.confidence = 0;
  scheduler.state.gap_budget = 59;
  const auto walk = [&] {
    for (u32 i = 0; i < 13; ++i) {
      result.time += 5 * kSecond;
      scheduler.push({MotionEvent::kMotionState, result.time, 7});
      scheduler.push({MotionEvent::kActivityCounter, result.time, i * 5});
    }
  };
  walk();
  run_arbiter(40);
  EXPECT_EQ(running, 1);
  EXPECT_EQ(scheduler.state.refused_gap_filling_measurements, 0);
  scheduler.state.gap_budget = 100;
  run_arbiter(1);
  ASSERT_EQ(running, 6);
  run_measurement(kGapFillingMeasurement, 20);
  EXPECT_EQ(scheduler.state.gap_budget, 80);
  EXPECT_EQ(scheduler.state.gap_hour_budget, 280);
  scheduler.gap_filling_result = 1;
  run_measurement(kGapFillingMeasurement, 1);
  EXPECT_EQ(running, 1);
  EXPECT_EQ(ends.back().code, 0u);
  EXPECT_EQ(ends.back().duration, 21 * kSecond);
  scheduler.state.gap_hour_budget = 59;
  run_arbiter(40);
  EXPECT_EQ(running, 1);
  EXPECT_GT(scheduler.state.refused_gap_filling_measurements, 0);
}

TEST_F(HeartRateSchedulerTest, BridgesGapsOnlyWhileTheWearerWalks) {
  const struct {
    const char* what;
    u8 confidence;
    u32 steps;  // in five seconds
    bool is_bridged;
  } kCases[] = {{"a walk without a heart rate", 0, 5, true},
                {"a walk with a heart rate", 200, 5, false},
                {"hardly any steps", 0, 2, false},
                {"a run", 0, 12, false}};
  for (const auto& [what, confidence, steps, is_bridged] : kCases) {
    running = 1;
    scheduler.start();
    scheduler.state.gap_budget = 100;
    result.elapsed = 0;
    result.confidence = confidence;
    for (u32 i = 0; i < 60 && running == 1; ++i) {
      scheduler.push({MotionEvent::kMotionState, result.time, 7});
      scheduler.push({MotionEvent::kActivityCounter, result.time, i * steps});
      run_arbiter(1);
    }
    EXPECT_EQ(running == 6, is_bridged) << what;
  }
}

TEST_F(HeartRateSchedulerTest, FirstActivityBeginsWithItsOwnTime) {
  const auto seconds_after = [&](u64 time) {
    scheduler.push({MotionEvent::kMotionState, time, 7});
    return scheduler.motion.seconds_in_motion_states(false);
  };
  EXPECT_EQ(seconds_after(1000 * kSecond), 0);
  EXPECT_EQ(seconds_after(1040 * kSecond), 40);
}

// The report contains the seconds since the first result, since the last reliable one, and in a motion state. Each of
// these fields can hold 18 hours.
TEST_F(HeartRateSchedulerTest, LimitsReportedTimesInsteadOfWrappingAround) {
  constexpr u64 kLong = 20 * 3600 * kSecond;
  constexpr std::size_t kTimes = 12;
  scheduler.state.reports_wear = 1;
  scheduler.push({MotionEvent::kMotionState, kSecond, 7});
  scheduler.push({MotionEvent::kMotionState, kSecond + kLong, 7});
  run_arbiter(1);
  result.time += kLong;
  result.confidence = 0;
  run_arbiter(1);
  ASSERT_EQ(reports.size(), 2u);
  std::array<u16, 3> seconds;
  std::memcpy(&seconds, &reports[1][kTimes], sizeof seconds);
  EXPECT_EQ(seconds, (std::array<u16, 3>{0xFFFF, 0xFFFF, 0xFFFF}));
}

TEST_F(HeartRateSchedulerTest, IgnoresForcedSpotMeasurementsWhileTheyAreDisabled) {
  allow_checks();
  scheduler.state.detects_gaps = 0;
  scheduler.force({.kind = kTachogramSpotMeasurement, .delay = 0});
  for (u32 i = 0; i < 130 && running == 1; ++i) {
    result.heart_rate = i % 10 ? 42 : 35;
    run_arbiter(1);
  }
  EXPECT_EQ(running, 19) << "of the low heart rates";
}

TEST_F(HeartRateSchedulerTest, IgnoresFootstepsWhileTheSchedulerIsStopped) {
  const auto walk_to = [&](u32 steps) {
    scheduler.push({MotionEvent::kActivityCounter, result.time, steps});
  };
  walk_to(100);
  walk_to(150);
  EXPECT_EQ(scheduler.motion.activity_count_in_half_minute(), 50);
  scheduler.stop();
  walk_to(400);
  scheduler.start();
  EXPECT_EQ(scheduler.motion.activity_count_in_half_minute(), 0);
  walk_to(1000);
  walk_to(1010);
  EXPECT_EQ(scheduler.motion.activity_count_in_half_minute(), 10);
}

TEST_F(HeartRateSchedulerTest, ChecksAnUnusualHeartRateByOnlyOneMeasurement) {
  allow_checks();
  heart_rate_history.channels[2].is_on = 0;
  heart_rate_history.channels[0].is_on = 1;
  scheduler.state.detects_gaps = 0;
  scheduler.reports[kSnapshotReports] = 1;
  records.clear();
  for (u32 i = 0; i < 120 && running == 1; ++i) {
    result.heart_rate = i % 10 ? 110 : 130;
    run_arbiter(1);
  }
  ASSERT_EQ(running, 19);
  EXPECT_EQ(starts.back().code, 8u);
  run_measurement(kFirstHeartRateCheck, 60);
  ASSERT_EQ(running, 1);
  EXPECT_EQ(ends.back().duration, 60 * kSecond);
  scheduler.telurix_channel_switch(0, true);  // the host repeats its setting
  run_arbiter(3);
  EXPECT_EQ(scheduler.check.buffered, 3);
  EXPECT_EQ(records, std::vector{kSnapshotRecord}) << "of the event alone";
  reports.clear();
  scheduler.verdict = {130, result.time};
  run_arbiter(1);
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(reports[0][0], 0x94);
  EXPECT_EQ(scheduler.check.is_armed, 0);
  EXPECT_EQ(running, 1) << "one check for each suspicion";
  run_arbiter(1);
  EXPECT_EQ(scheduler.check.buffered, 0);
}

TEST_F(HeartRateSchedulerTest, SendsTheRecordsOfAResultInTheUsualOrder) {
  allow_checks();
  scheduler.telurix_spot_select(kSpotMeasurementsByTachogram);
  std::ranges::fill(scheduler.reports, 2);
  scheduler.force({.kind = kFirstHeartRateCheck, .delay = 0});
  run_arbiter(1);
  run_measurement(kFirstHeartRateCheck, 60);
  ASSERT_EQ(running, 1);
  scheduler.verdict = {130, result.time};
  records.clear();
  run_arbiter(1);
  EXPECT_EQ(records, (std::vector{kMeasurementRecord, kSpotMeasurementMotionRecord, kHeartRateCheckRecord,
                                  kWearingStatisticsRecord}));
}

TEST_F(HeartRateSchedulerTest, OnlyChecksOfTheThirdChannelSpendTheBudgetForChecks) {
  allow_checks();
  for (const u8 channel : {0, 1, 2}) {
    SCOPED_TRACE(channel);
    const auto kind = static_cast<MeasurementKind>(kFirstHeartRateCheck + channel);
    const u32 duration = scheduler.check_timing.durations[channel];
    scheduler.force({.kind = kind, .delay = 0});
    run_arbiter(1);
    ASSERT_EQ(running, 19);
    run_measurement(kind, duration);
    ASSERT_EQ(running, 1);
    scheduler.verdict = {130, result.time};
    run_arbiter(1);
    EXPECT_EQ(scheduler.state.check_budget, channel == 2 ? 1000 - duration : 1000);
  }
}

TEST_F(HeartRateSchedulerTest, HostCanForceAMeasurementDespiteASpentBudget) {
  scheduler.force({.kind = 5, .delay = 0});
  run_arbiter(1);
  EXPECT_EQ(running, 19);
  ASSERT_EQ(reports.size(), 1u);
  u16 status;
  std::memcpy(&status, &reports[0][15], sizeof status);
  EXPECT_EQ(status, kChecksNotAllowed | kNoTimeLeftForChecks);
  EXPECT_EQ(scheduler.forced.kind, 0);
}

TEST_F(HeartRateSchedulerTest, DelayOfAForcedMeasurementRestartsWithTheAlgorithm) {
  scheduler.state.allows_checks = 1;
  result.elapsed = 1000 * kSecond;
  scheduler.force({.kind = 3, .delay = 60});
  run_arbiter(2);
  result.elapsed = 0;
  run_arbiter(12);
  EXPECT_EQ(running, 1);
  run_arbiter(1);
  EXPECT_EQ(running, 19);
}

TEST_F(HeartRateSchedulerTest, ResetKeepsOnlyThePermissionToCheckHeartRates) {
  allow_checks();
  scheduler.telurix_spot_select(1);
  scheduler.telurix_channel_switch(0, true);
  scheduler.reset();
  const SchedulerState state = scheduler.persistent_state();
  EXPECT_EQ(state.allows_checks, 1);
  EXPECT_EQ(state.check_budget, 0);
  EXPECT_EQ(state.has_tachogram_spot_measurements, 0);
  EXPECT_EQ(state.channels_on[0], 0);
}

// The host can write the state of a check measurement.
TEST_F(HeartRateSchedulerTest, InvalidStateWrittenByTheHostEndsACheckMeasurement) {
  for (const u8 is_armed : {0, 1}) {
    scheduler.check = {.is_armed = is_armed, .channel = 200, .is_running = 1, .buffered = 255};
    run_arbiter(2);
    EXPECT_EQ(scheduler.check.buffered, 0);
  }
}

// Pimbo reads the request with every frame. If it lasted longer, Pimbo would begin another episode.
TEST_F(HeartRateSchedulerTest, RequestToCheckAHighHeartRateLastsForOneFrame) {
  FrameSection head{};
  FrameContext context{.running = 1 << 1};
  const OpticalSample sample;
  const AlgorithmInput input{
      .head = head, .samples = {&sample, 1}, .codes = {}, .motion = {}, .requests = 0, .context = context};
  const auto ask = [&] {
    running = 1;
    heart_rate_scheduler.start();
    heart_rate_scheduler.force({.kind = kFirstHeartRateCheck, .delay = 0});
    arbiter_result = result;
    heart_rate_scheduler_algorithm.process_companion(input);
    EXPECT_TRUE(heart_rate_scheduler.requests_first_heart_rate_check());
  };
  ask();
  arbiter_result.kind = ArbiterResult::kNone;
  heart_rate_scheduler_algorithm.process_companion(input);
  EXPECT_FALSE(heart_rate_scheduler.requests_first_heart_rate_check());
  ask();
  heart_rate_scheduler.stop();
  EXPECT_FALSE(heart_rate_scheduler.requests_first_heart_rate_check());
}
