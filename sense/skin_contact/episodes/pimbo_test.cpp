#include "sense/skin_contact/episodes/pimbo.h"

#include <gtest/gtest.h>

constinit const u32 kPimboVarianceCorrection = 1;

TEST(StillnessTrigger, StartsMeasuringAfterTheWristIsStillFor25Seconds) {
  StillnessTrigger trigger;
  const PimboStillnessSettings settings;
  const auto frames_until = [&](u32 motion, bool is_active) {
    for (u32 frame = 1; frame <= 1000; ++frame)
      if (trigger.step({motion}, 8, is_active, settings)) return frame;
    return 0u;
  };
  EXPECT_EQ(frames_until(2000, false), 0u);
  EXPECT_EQ(frames_until(100, false), 200u);
  for (u32 i = 0; i < 80; ++i) EXPECT_FALSE(trigger.step({100}, 8, true, settings));
  EXPECT_EQ(frames_until(100, false), 80u + 200u);
}

TEST(StillnessTrigger, EvaluatesOnlyTheLastMotionVarianceOfEachWindow) {
  StillnessTrigger trigger;
  const PimboStillnessSettings settings{.windows = 1};
  for (u32 frame = 1; frame < 20; ++frame) EXPECT_FALSE(trigger.step({2000}, 8, false, settings));
  EXPECT_TRUE(trigger.step({100}, 8, false, settings));
}

TEST(StillnessTrigger, CalculatesAMissingVarianceFromTheAccelerations) {
  StillnessTrigger trigger;
  for (u32 frame = 1; frame <= 20; ++frame) {
    const float swing = frame % 2 ? 0.01f : -0.01f;
    trigger.step({.variance = {}, .acceleration = {{0, 1, swing}}}, 8, false, {});
  }
  ASSERT_TRUE(trigger.record().is_evaluated);
  EXPECT_NEAR(trigger.record().motion, 0.01 * 0.01 * 20 / 19 * (1 << 24), 2);
}

// After an episode, no other one starts for some time, and the record's field `frames` contains the rest of this delay.
// During the episode, it contains the number of frames in the current window, even if movement has already set the
// delay.
TEST(StillnessTrigger, ReportsTheNumberOfFramesInTheCurrentTimeWindow) {
  StillnessTrigger trigger;
  for (u32 frame = 1; frame <= 20; ++frame) trigger.step({2000}, 8, true, {});
  ASSERT_TRUE(trigger.record().is_evaluated);
  trigger.step({2000}, 8, true, {});
  EXPECT_EQ(trigger.record().frames, 1u);
}

TEST(StillnessTrigger, PauseAfterATriggerDoesNotDependOnTheFrameRate) {
  constexpr u32 kFast = 64, kSlow = 8, kWindow = 160, kRest = 4 * kWindow;
  StillnessTrigger trigger;
  const PimboStillnessSettings settings{.windows = 1};
  for (u32 frame = 1; frame < kWindow; ++frame) EXPECT_FALSE(trigger.step({100}, kFast, false, settings));
  EXPECT_TRUE(trigger.step({100}, kFast, false, settings));
  for (u32 frame = 12; frame < kRest; ++frame) EXPECT_FALSE(trigger.step({100}, kFast, false, settings));
  u32 frames = 1;  // 12 fast frames of the pause remain; they correspond to 1.5 slow ones
  while (!trigger.step({100}, kSlow, false, settings)) ++frames;
  EXPECT_EQ(frames, 2 + kWindow * kSlow / kFast);
}

TEST(StillnessTrigger, WaitsLongerAfterMovement) {
  constexpr u32 kWindow = 20, kMoves = 2000, kStill = 100;  // `kWindow` is in frames
  const PimboStillnessSettings settings{.windows = 3, .hold_off = 1, .hold_off_after_motion = 4};
  StillnessTrigger trigger;
  const auto begins_within = [&](u32 windows, u32 motion, bool is_active = false) {
    bool begins = false;
    for (u32 frame = 0; frame < windows * kWindow; ++frame)
      begins |= trigger.step({motion}, 8, is_active, settings);
    return begins;
  };
  EXPECT_FALSE(begins_within(2, kStill));
  EXPECT_FALSE(begins_within(1, kMoves));
  EXPECT_FALSE(begins_within(2, kStill)) << "the wrist has just moved";
  EXPECT_TRUE(begins_within(1, kStill));
  EXPECT_FALSE(begins_within(1, kMoves, true));
  EXPECT_FALSE(begins_within(4 + 2, kStill)) << "the wrist has moved during the episode";
  EXPECT_TRUE(begins_within(1, kStill));
}

TEST(HeartRateTrigger, CountsOnlyTheLatestHeartRates) {
  constexpr u64 kResult = 5 * 24'000'000;
  const PimboHeartRateSettings settings{.results = 4, .heart_rate_count_beyond_limit = 2};
  HeartRateTrigger trigger;
  u64 time = 0;
  const auto step = [&](bool is_hit) { return trigger.step(time += kResult, is_hit, settings); };
  for (u32 i = 0; i < 20; ++i) EXPECT_FALSE(step(i % 4 == 0)) << i;
  EXPECT_FALSE(step(true));
  EXPECT_TRUE(step(true));
}

TEST(HeartRateTrigger, DiscardsEarlierHeartRatesAfterATimeGap) {
  constexpr u64 kResult = 5 * 24'000'000;
  HeartRateTrigger trigger;
  const PimboHeartRateSettings settings{.limit = 120, .results = 10, .heart_rate_count_beyond_limit = 9};
  u64 time = kResult;
  const auto results_until = [&](u32 miss) {
    for (u32 i = 1; i < 40; ++i, time += kResult)
      if (trigger.step(time, i != miss, settings)) return i;
    return 0u;
  };
  EXPECT_EQ(results_until(0), 10u);
  EXPECT_EQ(results_until(3), 10u) << "one may miss";
  for (u32 i = 0; i < 5; ++i, time += kResult) trigger.step(time, true, settings);
  time += 11 * 24'000'000;
  EXPECT_EQ(results_until(0), 11u) << "the one behind a gap only begins anew";
}

// Other algorithms can interrupt the continuous heart rate so often that each result follows a gap. Only every other
// gap may restart the count; otherwise, no result would ever count.
TEST(HeartRateTrigger, StartsMeasuringDespitePausesBetweenAllHeartRates) {
  constexpr u64 kGap = 12 * 24'000'000;
  HeartRateTrigger trigger;
  const PimboHeartRateSettings settings{.results = 1, .heart_rate_count_beyond_limit = 1};
  EXPECT_FALSE(trigger.step(kGap, false, settings));
  EXPECT_FALSE(trigger.step(2 * kGap, true, settings)) << "only restarts the count";
  EXPECT_TRUE(trigger.step(3 * kGap, true, settings));
}

TEST(HeartRateTrigger, ReducingTheResultWindowDiscardsOlderResults) {
  constexpr u64 kResult = 5 * 24'000'000;
  HeartRateTrigger trigger;
  u64 time = 0;
  for (u32 i = 0; i < 100; ++i)
    EXPECT_FALSE(trigger.step(time += kResult, true, {.results = 200, .heart_rate_count_beyond_limit = 200}));
  for (u32 i = 0; i < 20; ++i)
    EXPECT_FALSE(trigger.step(time += kResult, false, {.results = 10, .heart_rate_count_beyond_limit = 9}));
}
