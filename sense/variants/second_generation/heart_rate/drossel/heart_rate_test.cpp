#include "sense/variants/second_generation/heart_rate/drossel/heart_rate.h"

#include <gtest/gtest.h>

#include <vector>

#include "sense/heart_rate/native/pulse.h"

namespace {
struct Wearer {
  std::vector<ArbiterResult> wear(u32 seconds) {
    std::vector<ArbiterResult> results;
    for (u32 i = 0; i < DrosselHeartRate::kFramesPerSecond * seconds; ++i) {
      frame.time += sensing_second / DrosselHeartRate::kFramesPerSecond;
      frame.lit =
          frame.dark + light * pulse.reflected_light_share_after(1. / DrosselHeartRate::kFramesPerSecond);
      missing += algorithm.add(frame);
      ++frame.number;
      if (algorithm.result()) results.push_back(*algorithm.result());
    }
    return results;
  }

  DrosselHeartRate algorithm;
  DrosselFrame frame{
      .number = 65500, .time = 1000 * sensing_second, .dark = 1000, .has_motion_variance = true};
  SimulatedPulse pulse;
  float light = 2e6;
  u32 missing = 0;
};

TEST(DrosselHeartRate, ReportsAReliableResultEveryFiveSeconds) {
  Wearer wearer;
  wearer.pulse.beats_per_minute = 66;
  wearer.algorithm.begin(wearer.frame.time);
  wearer.frame.motion[1] = 0.001f;  // a slight movement; if it continues, it shows that the watch is worn
  EXPECT_EQ(wearer.wear(60).size(), 12u);
  wearer.wear(120);
  const ArbiterResult result = wearer.wear(5).back();
  EXPECT_EQ(result.kind, ArbiterResult::kWatchIsWornResult);
  EXPECT_EQ(result.valid, 1);
  EXPECT_NEAR(result.heart_rate, 66, 2);
  EXPECT_GE(result.confidence, 154);
  EXPECT_EQ(+result.flags, 0u);
  EXPECT_LT(+result.variability, 30) << "a pendulum's heart";
  EXPECT_GT(+result.elapsed, 179 * sensing_second);
  EXPECT_LE(+result.elapsed, 185 * sensing_second);
}

TEST(DrosselHeartRate, FlagsTheReasonsForUnreliableResults) {
  struct Case {
    const char* name;
    void (*happens)(Wearer& wearer);
    u32 flags;
    bool is_valid;
  };
  for (const auto& [name, happens, flags, is_valid] :
       {Case{"nothing", [](Wearer&) {}, 0, true},
        {"motion", [](Wearer& w) { w.frame.motion[0] = 0.05f; }, ArbiterResult::kMotion, false},
        {"frames are missing", [](Wearer& w) { w.frame.number += 3; }, kTooManyMissingSamples, false},
        {"too much light", [](Wearer& w) { w.frame.is_saturated = true; }, kTooManyInvalidSamples, false},
        {"hardly a pulse", [](Wearer& w) { w.light = 2000; }, ArbiterResult::kWeakSignal, true}}) {
    Wearer wearer;
    wearer.wear(200);
    ArbiterResult result;
    for (u32 i = 0; i < 40; ++i) {
      happens(wearer);
      if (const auto results = wearer.wear(1); !results.empty()) result = results.back();
    }
    constexpr u32 kJudged = ~(ArbiterResult::kUnreliableBeats | ArbiterResult::kIrregular);
    EXPECT_EQ(result.flags & kJudged, flags) << name;
    EXPECT_EQ(result.valid, is_valid) << name;
    EXPECT_EQ(result.confidence == 0, (flags & (kTooManyMissingSamples | kTooManyInvalidSamples)) != 0)
        << name;
  }
}

TEST(DrosselHeartRate, IsInvalidAfterTheWatchWasTakenOff) {
  Wearer wearer;
  EXPECT_EQ(wearer.wear(60).back().valid, 1);
  wearer.light = 0;
  const ArbiterResult result = wearer.wear(25).back();
  EXPECT_EQ(result.valid, 0);
  EXPECT_EQ(result.confidence, 0);
}

TEST(DrosselHeartRate, LimitsTheVariabilityOfBeatsAroundALongInterruption) {
  Wearer wearer;
  wearer.wear(60);
  wearer.frame.is_bad = true;
  wearer.wear(602);
  wearer.frame.is_bad = false;
  EXPECT_EQ(+wearer.wear(3).at(0).variability, 0xFFFF);
}

TEST(DrosselHeartRate, ReportsTheEndOfAHalfSecondEvenIfItsLastFrameIsMissing) {
  Wearer wearer;
  const auto add = [&] {
    wearer.algorithm.add(wearer.frame);
    ++wearer.frame.number;
    return wearer.algorithm.half_second_flags() != 0;
  };
  for (u32 i = 0; i < 3; ++i) EXPECT_FALSE(add());
  ++wearer.frame.number;
  EXPECT_TRUE(add());
  EXPECT_FALSE(add());
}

TEST(DrosselHeartRate, ReportsTheEndOfFiveMinutesEvenIfManyFramesAreMissing) {
  constexpr u32 kMissing = 7;  // the five minutes end with the fourth of these frames
  Wearer wearer;
  wearer.wear(299);
  for (u32 i = 0; i < 4; ++i, ++wearer.frame.number) wearer.algorithm.add(wearer.frame);
  wearer.frame.number += kMissing;
  EXPECT_EQ(wearer.algorithm.add(wearer.frame), kMissing);
  EXPECT_TRUE(wearer.algorithm.half_second_flags() & VarianceTracker::kLongWindowClosed);
}

TEST(DrosselHeartRate, RestartsAfterALongPause) {
  Wearer wearer;
  wearer.wear(100);
  const u64 restart = wearer.algorithm.timestamps().restart;
  wearer.frame.time += 299 * sensing_second;
  wearer.wear(1);
  EXPECT_EQ(wearer.algorithm.timestamps().restart, restart);
  wearer.frame.time += 301 * sensing_second;
  wearer.wear(1);
  EXPECT_GT(wearer.algorithm.timestamps().restart, restart);
  EXPECT_EQ(wearer.algorithm.detector().median_rate(), 0);
}
}  // namespace
