#include "sense/variants/second_generation/heart_rate/drossel/detector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "sense/heart_rate/native/pulse.h"

namespace {
constexpr float kStill = 0.001f, kMoving = 0.05f;

// Passes the light and the motion of a simulated wearer to the detector. The detector expects inverted light values,
// which rise with each pulse.
struct Wearer {
  explicit Wearer(float heart_rate, float motion = kStill) : motion(motion) {
    pulse.beats_per_minute = heart_rate;
  }

  u32 wear(u32 seconds) {  // returns the combined flags of all calls
    u32 flags = 0;
    for (u32 i = 0; i < 8 * seconds; ++i) {
      const float light = -100'000 * pulse.reflected_light_share_after(1 / 8.) + noise * spread(random);
      flags |= last = detector.drossel_detect(light, motion);
    }
    return flags;
  }

  DrosselBeatDetector detector;
  SimulatedPulse pulse;
  float motion, noise = 20;
  u32 last = 0;
  std::mt19937 random{1};
  std::normal_distribution<float> spread;
};

TEST(Drossel, MeasuresSlowAndQuickHeartRates) {
  for (const float heart_rate : {45, 60, 75, 100, 130, 160}) {
    Wearer wearer(heart_rate);
    wearer.wear(320);  // until the detector has chosen its filter table
    const u32 flags = wearer.wear(5);
    EXPECT_TRUE(flags & VarianceTracker::kWindowHasEstimate) << heart_rate;
    EXPECT_NEAR(wearer.detector.tracker().best().heart_rate, heart_rate, 3);
    EXPECT_GT(wearer.detector.estimate().confidence, 70) << heart_rate;
    EXPECT_NEAR(wearer.detector.median_rate(), heart_rate, 4);
    EXPECT_EQ(wearer.detector.irregularity(), 0) << heart_rate;
  }
}

TEST(Drossel, SelectsNoBestEstimateDuringMotion) {
  Wearer wearer(90);
  wearer.wear(60);
  wearer.motion = kMoving;
  wearer.pulse.beats_per_minute = 150;
  wearer.wear(20);
  EXPECT_FALSE(wearer.wear(60) & VarianceTracker::kWindowHasEstimate);
  EXPECT_NEAR(static_cast<double>(wearer.detector.estimate().heart_rate), 150, 4) << "but it looks on";
}

TEST(Drossel, SelectsEstimatesAgain62SecondsAfterTheBestOfFiveMinutes) {
  Wearer wearer(75, kMoving);
  wearer.wear(280);
  wearer.motion = kStill;  // the best estimate is made eight seconds later
  wearer.wear(20);
  EXPECT_FALSE(wearer.wear(45) & VarianceTracker::kWindowHasEstimate);
  EXPECT_TRUE(wearer.wear(5) & VarianceTracker::kWindowHasEstimate);
}

TEST(Drossel, SelectsTheFilterTableForTheHeartRate) {
  struct Case {
    float heart_rate;
    DrosselFilterTables tables;
    u32 table;
  };
  for (const auto& [heart_rate, tables, table] :
       {Case{50, {}, 0}, {75, {}, 2}, {150, {}, 4}, {150, {0, 2, 1}, 2}, {50, {3, 4, 9}, 3}}) {
    Wearer wearer(heart_rate);
    wearer.detector = DrosselBeatDetector(tables);
    wearer.wear(600);
    EXPECT_TRUE(wearer.last & VarianceTracker::kLongWindowHasEstimate);
    EXPECT_EQ(DrosselBeatDetector::filter_table_from_flags(wearer.last), table) << heart_rate;
  }
}

TEST(Drossel, DistinguishesRegularFromIrregularHeartbeats) {
  Wearer regular(80), irregular(80);
  regular.wear(400);
  std::uniform_real_distribution<float> any(55, 130);
  for (u32 i = 0; i < 400; ++i) {
    irregular.pulse.beats_per_minute = any(irregular.random);
    irregular.wear(1);
  }
  EXPECT_LT(regular.detector.irregularity_score(), 0.4f);
  EXPECT_LT(irregular.detector.estimate().confidence, regular.detector.estimate().confidence - 20);
}
}  // namespace
