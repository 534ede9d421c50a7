#include "sense/heart_rate/tachogram/tachogram.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <optional>
#include <vector>

#include "sense/heart_rate/memory/alg_arena.h"
#include "sense/heart_rate/native/pulse.h"

namespace {
std::vector<TachogramBeat> beats;
std::vector<TachogramResult> results;
std::vector<u32> logs;
u8 is_logged;
constexpr TachogramCallbacks kCallbacks{
    .on_beat = [](const TachogramBeat& beat) { beats.push_back(beat); },
    .on_result = [](const TachogramResult& result) { results.push_back(result); },
    .on_log = [](const void*, u32 length) { logs.push_back(length); },
    .is_logged = &is_logged,
};

struct TachogramTest : ::testing::Test {
  TachogramTest() {
    beats.clear();
    results.clear();
    logs.clear();
    is_logged = 0;
    alg_arena_reset();
    medians.create();
    begin({});
  }
  void begin(const TachogramSettings& wanted) {
    settings = wanted;
    tachogram.emplace(settings, kCallbacks, medians);
    tachogram->tachogram_timebase_restart(0);
  }
  void measure(float seconds) {
    for (u32 i = 0; i < static_cast<u32>(seconds * 256); ++i) {
      input.time += 93'750;
      ++input.number;
      const float light = led * 1000 * pulse.reflected_light_share_after(1 / 256.);
      for (u32 c = 0; c < 4; ++c) {
        input.dark[c] = 50;
        input.lit[c] = 50 + (1 + 0.1f * static_cast<float>(c)) * light;
        input.drive[c] = led * 2000;
      }
      tachogram->tachogram_beat_detect(input);
    }
  }
  float rate(std::size_t from) const {
    return 60 * static_cast<float>(beats.size() - 1 - from) / (beats.back().time - beats[from].time);
  }

  SimulatedPulse pulse;
  float led = 1;  // current of the LEDs
  TachogramSettings settings;
  AxisMedians medians;
  std::optional<Tachogram> tachogram;
  TachogramInput input{.time = 1'000'000, .acceleration = {1, 2, 65536}};
};
}  // namespace

TEST_F(TachogramTest, FollowsTheHeartRateFromRestToRunning) {
  for (const float bpm : {50.f, 72.f, 110.f, 140.f}) {
    pulse.beats_per_minute = bpm;
    measure(5);
    const std::size_t begin = beats.size();
    measure(20);
    EXPECT_NEAR(rate(begin), bpm, 1) << bpm;
    for (std::size_t i = begin; i < beats.size(); ++i) {
      EXPECT_TRUE(beats[i].is_confirmed) << bpm << ' ' << i;
      EXPECT_NEAR(beats[i].level, 100 * 1000 * 1.15f / 2000, 2);
    }
  }
  EXPECT_NEAR(static_cast<float>(results.size()), 100, 1);
  EXPECT_EQ(results.back().motion_count, 32);
  EXPECT_EQ(results.back().sums[2], 32 * 65536.f);
}

TEST_F(TachogramTest, ReportsNoHeartRateAboveTheConfiguredMaximum) {
  pulse.beats_per_minute = 190;
  begin({.max_beats_per_minute = 200, .takes_medians = 0});
  measure(30);
  EXPECT_NEAR(rate(5), 190, 2);
  beats.clear();
  begin({});
  measure(30);
  EXPECT_LT(rate(5), 150);
}

TEST_F(TachogramTest, AppliesChangedSettingsWhileRunning) {
  measure(10);
  settings.reports_per_second = 4;
  results.clear();
  measure(10);
  EXPECT_NEAR(static_cast<float>(results.size()), 40, 1);
}

TEST_F(TachogramTest, RestartsAfterLongGapsOnly) {
  measure(10);
  EXPECT_EQ(results.back().missing, 0);
  input.number += 100;
  input.time += 100 * 93'750;
  measure(2);
  u32 missing = 0;
  for (const TachogramResult& result : results) missing += result.missing;
  EXPECT_EQ(missing, 100u);
  const std::size_t seen = results.size();
  input.number += 600;
  input.time += 600 * 93'750;
  measure(2);
  EXPECT_GT(results[seen].restart_offset, 2);
  measure(10);
  EXPECT_NEAR(rate(beats.size() - 8), 60, 1);
}

// The pulse continues during a gap in the usable samples. With one beat per second, all beats are at the same fraction
// of a second.
TEST_F(TachogramTest, TimesOfBeatsIncludeAllGaps) {
  const auto lose_samples = [&](float seconds) {
    pulse.reflected_light_share_after(seconds);
    input.time += static_cast<u64>(seconds * 24'000'000);
  };
  const struct {
    const char* cause;
    std::function<void(float seconds)> cause_gap;
  } kGaps[] = {{"lost samples",
                [&](float seconds) {
                  lose_samples(seconds);
                  input.number += static_cast<u32>(seconds * 256);
                }},
               {"too much light",
                [&](float seconds) {
                  input.saturated = 1;
                  measure(seconds);
                  input.saturated = 0;
                }},
               {"a restart of the optical chip", [&](float seconds) {
                  lose_samples(seconds);
                  tachogram->tachogram_timebase_restart(seconds);
                  tachogram->set_next_sample_number(input.number + 1);
                }}};
  measure(10);
  const float fraction = std::fmod(beats.back().time, 1.f);
  for (const auto& [cause, cause_gap] : kGaps)
    for (const float seconds : {0.75f, 1.5f, 10.25f}) {
      cause_gap(seconds);
      measure(10);
      EXPECT_NEAR(std::remainder(beats.back().time - fraction, 1.f), 0, 0.03) << cause << ' ' << seconds;
      EXPECT_NEAR(beats.back().time, results.back().elapsed, 2) << cause << ' ' << seconds;
    }
}

// Gain control takes some tenths of a second to change the LEDs' current. The samples of this time are not used.
TEST_F(TachogramTest, FindsAllBeatsAfterAChangeOfTheLeds) {
  constexpr float kAdjustment = 0.4f;
  for (const float factor : {0.5f, 3.f}) {
    measure(10);
    beats.clear();
    led *= factor;
    pulse.reflected_light_share_after(kAdjustment);
    input.time += static_cast<u64>(kAdjustment * 24'000'000);
    input.number += static_cast<u32>(kAdjustment * 256);
    measure(10);
    ASSERT_GE(beats.size(), 9u) << factor;
    for (std::size_t i = 3; i < beats.size(); ++i)
      EXPECT_NEAR(beats[i].time - beats[i - 1].time, 1, 0.05) << factor << ' ' << i;
  }
}

TEST_F(TachogramTest, OmitsBadAndSaturatedSamples) {
  measure(5);
  input.has_bad_sample = true;
  measure(0.25f);
  input.has_bad_sample = false;
  input.saturated = 2;
  measure(0.25f);
  input.saturated = 0;
  measure(1);
  u32 missing = 0, saturated = 0;
  for (const TachogramResult& result : results) {
    missing += result.missing;
    saturated += result.saturated;
  }
  EXPECT_EQ(missing, 128u);
  EXPECT_EQ(saturated, 64u);
}

TEST_F(TachogramTest, LogsBeatsWithTheirChannels) {
  is_logged = 1;
  measure(5);
  EXPECT_EQ(std::count(logs.begin(), logs.end(), 19u), static_cast<long>(beats.size() + 4 * beats.size()));
}

TEST(TachogramPeaks, AreDiscardedNextToALargerPeak) {
  ValueRing<Peak, 15> ring;
  for (const auto& [index, value] :
       {std::pair{100u, 9.f}, {200u, 3.f}, {290u, 4.f}, {400u, 2.f}, {480u, 1.f}, {700u, 5.f}})
    ring.push({.index = index, .value = value});
  const PeakRange merged = tachogram_beat_merge(ring, 0, 102, 128, 600);
  ASSERT_EQ(ring.count(), 3u);
  EXPECT_EQ(ring[0].index, 290u);
  EXPECT_EQ(ring[1].index, 400u);
  EXPECT_EQ(merged.end, 2u);  // the peak at 700 is not decided yet
}
