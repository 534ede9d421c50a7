#include "gpu/performance/control.h"

#include <gtest/gtest.h>

#include <optional>

#include "gpu/performance/performance_state.h"
#include "gpu/performance/timers.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/statistics.h"
#include "gpu/threads/events.h"

GpuSettings kpqSettings;
GpuConfiguration kpqConfiguration;
GpuStateArea* kpqStateArea;
volatile u32 kpqRecoveryFlag;
u32 kpqPerformanceState;
Worker kpqPower(0, 0), kpqInterrupt(0, 0), kpqBackground(0, 0);
EventTimer kpqSwitchTimer(kpqPower, 1 << kStateChangeTimerExpired);

namespace {
constexpr u32 kPeriod = 24'000, kStates = 6;

GpuStateArea state_area;
GpuPowerRecord record;
u64 clock_time;
// The event timer's delay in microseconds; empty if the timer is cancelled.
std::optional<u64> switches_after;
}  // namespace

void kpqEventRingPost(u32, u32, u64, u64, u64, u64) {}
bool post_statistic(const GpuStatisticRecord&) { return true; }
u64 now() { return clock_time; }
void kpqSetPerformanceState(u32 state) { kpqPerformanceState = state; }
void kpqPostEvent(EventWord& word, u32 bits) { word.bits |= bits; }
void EventTimer::start_once(u64 microseconds) { switches_after = microseconds; }
void EventTimer::cancel() { switches_after.reset(); }
void kpqTimerPost(void*) {}

namespace {
struct GpuControl : testing::Test {
  GpuControl() {
    kpqStateArea = &(state_area = {});
    kpqConfiguration.states = kStates;
    for (u32 state = 1; state <= kStates; ++state) kpqConfiguration.limits[state] = state * 100 / kStates;
    state_area.absolute_cap = state_area.level_caps[0] = state_area.level_caps[1] = ~u32{0};
    record = {.period = kPeriod};
    record.power_limiter.level = kStates * 100;
    record.load = {.max_steps = 1,
                   .old_weight = {0.5f, 0.5f},
                   .input_weight = {0.5f, 0.5f},
                   .integral_gain = {0.2f, 0.2f},
                   .upper_bound = 100,
                   .proportional_gain = {1, 1},
                   .scale = 5,
                   .base_level = 100,
                   .target = 70,
                   .level = 100};
    clock_time = 0;
    switches_after.reset();
  }

  // Evaluates a period in which the GPU was busy for `busy` percent of the time, and returns the new level.
  static u32 level_after(u32 busy) {
    record.evaluated = kPeriod;
    record.start += kPeriod;
    record.on_since = record.start - kPeriod * busy / 100;
    kpqUtilController(record);
    return record.load.level;
  }
};

TEST_F(GpuControl, RaisesTheLevelUnderLoad) {
  EXPECT_EQ(level_after(60), 100u) << "nothing to do";
  EXPECT_EQ(+record.load_flag, 2u);
  u32 before = 100;
  for (u32 i = 0; i < 10; ++i) {
    const u32 level = level_after(100);
    EXPECT_GT(level, before);
    before = level;
  }
  for (u32 i = 0; i < 20; ++i) level_after(10);
  EXPECT_EQ(+record.load.level, 100u);
  record.load.filtered = 80;
  record.load.error = record.load.integral = 0;
  EXPECT_EQ(level_after(100), 100 + 5 * (20 + 4)) << "the filtered load is 90";
}

TEST_F(GpuControl, AppliesTheHostsNewParametersInTheNextPeriod) {
  state_area.controller = {.target_load = 50, .filter_periods = {4, 0}, .is_applied = {1, 1}};
  state_area.controller_changed = 1;
  level_after(80);
  EXPECT_EQ(+record.load.target, 50u);
  EXPECT_EQ(record.load.old_weight[0], 0.75f);
  EXPECT_EQ(record.load.input_weight[0], 0.25f);
  EXPECT_EQ(record.load.old_weight[1], 0.f) << "no filter has no length";
  EXPECT_EQ(record.load.integral_gain[0], 0.2f);
  EXPECT_EQ(+state_area.controller_changed, 0);
}

TEST_F(GpuControl, LowLoadDoesNotLowerPerformanceWhileALimitApplies) {
  for (u32 i = 0; i < 5; ++i) level_after(100);
  const GpuControlLoop before = record.load;
  record.controller_flag = 11;
  level_after(20);
  EXPECT_EQ(record.load.output, before.output);
  EXPECT_EQ(+record.load.level, +before.level);
  EXPECT_EQ(+record.load.input, 20u);
}

TEST_F(GpuControl, AppliesTheStrictestLimitIfPowerExceedsSeveralThresholds) {
  record.has_fast_limiter = 1;
  record.highest_limit = 1000;
  record.limit_most_steps = 1;
  record.fast_limiter.upper_bound = 100;
  record.fast_limiter.highest_level = kStates * 100;
  state_area.power_ceiling = 5000;
  state_area.limiter = {
      .changed = 1,
      .filters = 99,
      .periods = 1,
      .proportional_gain = 0.1f,
      .lowest_level = 50,
      .limit_periods = 1,
      .filter = {{900, 100, 1}, {700, 100, 2}, {800, 100, 1}, {600, 2000, 1}, {500, 3000, 1}}};
  record.power = 1200;
  kpqPowerLimiterUpdate(record, 1);
  EXPECT_EQ(+record.average_count, 5u);
  EXPECT_EQ(record.averages[1].average, 600.f);
  EXPECT_EQ(+record.chosen_limit, 700u);
  EXPECT_EQ(+record.limited_by, 2u);
  EXPECT_EQ(+record.fast_limiter.target, 700u);
  EXPECT_EQ(record.fast_limiter.output, 50.f);
  EXPECT_EQ(+record.fast_limiter.level, 300u) << "half of the power";

  record.power = 0;
  kpqPowerLimiterUpdate(record, 1'000'000);
  EXPECT_EQ(record.averages[1].average, 600.f / 256) << "no more than four times its length";
  EXPECT_EQ(+record.limited_by, 0u);
  EXPECT_EQ(+record.fast_limiter.level, kStates * 100);

  state_area.power_ceiling = 250;
  kpqPowerLimiterUpdate(record, 1);
  EXPECT_EQ(+record.fast_limiter.target, 250u);
  state_area.power_ceiling = 5000;

  state_area.fixed_level = 123;
  state_area.fixed_limit = 456;
  kpqPowerLimiterUpdate(record, 1);
  EXPECT_EQ(+record.fast_limiter.level, 123u);
  EXPECT_EQ(+record.fast_limiter.target, 456u);
  EXPECT_EQ(record.limit, 1000.f);
}

TEST_F(GpuControl, PowerLimiterStaysInRangeWithoutPerformanceStates) {
  kpqConfiguration.states = 0;
  record.has_fast_limiter = 1;
  record.fast_limiter.upper_bound = 100;
  record.fast_limiter.highest_level = 600;
  record.fast_limiter.lowest_level = 50;
  kpqPowerLimiterUpdate(record, 1);
  EXPECT_LE(+record.fast_limiter.level, 600u);
}

TEST_F(GpuControl, MixesTwoStatesToReachTheTargetLevel) {
  constexpr struct {
    u32 level, cap, mode, lower, upper, source;
    u32 state_at_once, switches_after;
  } kCases[] = {
      {250, 900, GpuPowerRecord::kTwoPerformanceStates, 2, 3, 0, 2, 501},
      {300, 900, GpuPowerRecord::kOnePerformanceState, 3, 3, 0, 3, 0},
      {40, 900, GpuPowerRecord::kPartlyOff, 0, 1, 0, 1, 0},
      {500, 420, GpuPowerRecord::kTwoPerformanceStates, 4, 5, 6, 4, 801},
      {9000, ~u32{0}, GpuPowerRecord::kOnePerformanceState, 6, 6, 1, 6, 0},
  };
  for (const auto& it : kCases) {
    SCOPED_TRACE(it.level);
    record.load.level = it.level;
    state_area.level_caps[1] = it.cap;
    record.end = record.start + kPeriod;
    clock_time = record.start;
    kpqPerformanceState = 1;
    kpqSelectPerformanceTarget(record);
    EXPECT_EQ(+record.mode, it.mode);
    EXPECT_EQ(+record.candidates[0], it.lower);
    EXPECT_EQ(+record.candidates[1], it.upper);
    EXPECT_EQ(+record.target_source, it.source);
    kpqBackground.bits = 0;
    kpqApplyPerformanceTarget(record);
    EXPECT_EQ(kpqPerformanceState, it.state_at_once);
    EXPECT_EQ(switches_after.value_or(0), it.switches_after);
    const bool goes_off = it.mode == GpuPowerRecord::kPartlyOff;
    EXPECT_EQ(kpqBackground.bits, goes_off ? kPowerDownRequested : 0u);
    EXPECT_EQ(+record.off_ticks, goes_off ? kPeriod * 6 / 10 : 0);
  }
}
}  // namespace
