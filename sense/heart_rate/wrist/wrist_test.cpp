#include <gtest/gtest.h>

#include <cmath>

#include "sense/heart_rate/wrist/classifier.h"
#include "sense/heart_rate/wrist/decimator.h"

TEST(WristClassifier, DistinguishesAStillWristFromAMovingOne) {
  WristClassifier classifier;
  u32 scores = 0;
  const auto wear = [&](u32 samples, float swing) {
    for (u32 i = 0; i < samples; ++i)
      scores += classifier.add({0, 0, 1 + swing * std::sin(0.3f * static_cast<float>(i))});
  };
  wear(12499, 0);
  EXPECT_EQ(scores, 49u);
  EXPECT_EQ(classifier.score(), 0);
  wear(1, 0);
  EXPECT_GT(classifier.score(), 240);
  EXPECT_EQ(classifier.wrist_rule_state(0), WearDetector::kNotWorn);  // not long enough yet
  wear(120 * 250, 0);
  EXPECT_EQ(classifier.wrist_rule_state(0), WearDetector::kWorn);
  EXPECT_EQ(classifier.wrist_rule_state(1), WearDetector::kWorn);
  wear(20 * 250, 2);
  EXPECT_EQ(classifier.wrist_rule_state(0), WearDetector::kNotWorn);
  // The second rule needs a still wrist for only 70 % of the time.
  EXPECT_EQ(classifier.wrist_rule_state(1), WearDetector::kWorn);
}

TEST(WearDetector, DecidesIfTheWatchIsWornOnlyAfterEnoughMeasurements) {
  WearDetector detector(100, 1, 50, false);
  detector.change_settings({.threshold = 200, .min_percent = 50, .windows = 2});
  for (u32 i = 0; i < 47; ++i)
    EXPECT_EQ(detector.decision_ring_push(i % 2 ? 201 : 200), WearDetector::kUnknown);
  EXPECT_EQ(detector.decision_ring_push(255), WearDetector::kWorn);
  EXPECT_EQ(detector.decision_ring_push(0), WearDetector::kWorn);
  EXPECT_EQ(detector.decision_ring_push(0), WearDetector::kNotWorn);
}

TEST(Decimator, KeepsSlowMovementsAndRemovesFastOnes) {
  // If the first stage's outputs were not equally spaced in time, 18 Hz would appear as 2 Hz.
  constexpr float kSlow = 2 * 3.1415927f * 3.6f, kFast = 2 * 3.1415927f * 18;
  Decimator decimator;
  u32 blocks = 0, samples = 0;
  double slow = 0, fast = 0;
  for (; blocks < 20; ++samples) {
    const float time = static_cast<float>(samples) / 100;
    if (!decimator.add({0.5f, std::sin(kSlow * time), std::sin(kFast * time)})) continue;
    if (++blocks < 10) continue;
    for (u32 i = 0; i < Decimator::kBlockSize; ++i) {
      constexpr double kSampleUnit = 1 << 26;
      EXPECT_NEAR(decimator.block()[0][i] / kSampleUnit, 0.5107, 0.0005);
      slow = std::max(slow, decimator.block()[1][i] / kSampleUnit);
      fast = std::max(fast, std::fabs(decimator.block()[2][i] / kSampleUnit));
    }
  }
  EXPECT_NEAR(samples, 100 * 20 + 30 * 12.5, 20);
  EXPECT_NEAR(slow, 1, 0.02);
  EXPECT_LT(fast, 0.01);
}
