#include "sense/variants/first_generation/heart_rate/variance_arbiter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "sense/network/heart_rate_weights.h"

namespace {
// Returns weights with which the network always estimates the given heart rate: the bias of the last normalisation
// selects it.
HeartRateWeights settled_weights(u32 heart_rate) {
  using namespace heart_rate_network;
  HeartRateWeights made{};
  float* const last = std::end(made.parameters) - 4 * 16;
  for (u32 i = 0; i < 16; ++i) last[4 * i + 1] = last[4 * i + 3] = 1;
  half* const rates = std::end(made.weights) - 163 * 16;
  for (u32 i = 0; i < 16; ++i) rates[(heart_rate - kLowestHeartRate) * 16 + i] = 0.5f;
  for (float* p = made.parameters; p != last; ++p) *p = 1;
  return made;
}

struct Arbiter : ::testing::Test {
  Arbiter() : memory(nn_network_size()), arbiter(nn_instance_create(memory.data())) {
    frame.time = 1'000'000;
  }

  std::vector<ArbiterResult> run(u32 frames) {
    std::vector<ArbiterResult> results;
    for (u32 i = 0; i < frames; ++i) {
      ++frame.number;
      frame.time += 3'000'000;
      missing += arbiter.add(frame);
      if (arbiter.result()) results.push_back(*arbiter.result());
    }
    return results;
  }

  std::vector<u8> memory;
  VarianceArbiter arbiter;
  ArbiterFrame frame{};
  u32 missing = 0;
};
}  // namespace

const HeartRateWeights kHeartRateWeights = settled_weights(77);

TEST_F(Arbiter, ResultsAreInvalidDuringTheWarmUp) {
  const auto early = run(135);
  ASSERT_EQ(early.size(), 3u);
  for (const ArbiterResult& result : early) {
    EXPECT_EQ(result.heart_rate, 72);
    EXPECT_EQ(result.confidence, 0);
    EXPECT_EQ(result.valid, 0);
  }
  const auto later = run(80);
  const ArbiterResult& result = later.back();
  EXPECT_EQ(result.heart_rate, 77);
  EXPECT_EQ(result.best, 255);
  EXPECT_EQ(result.valid, 1);
  EXPECT_GT(result.confidence, 200);
  // A kWatchIsWornResult would show that the watch is worn, which is not certain yet.
  EXPECT_EQ(result.kind, ArbiterResult::kUncertainResult);
  EXPECT_LT(+result.time, frame.time);
}

TEST_F(Arbiter, ResultsAreInvalidWhileTheWristMoves) {
  run(160);
  frame.activity = {0.01f, 0, 0};
  run(40);
  const ArbiterResult result = run(40).front();
  EXPECT_EQ(result.valid, 0);
  EXPECT_EQ(result.motion_count, 10);
  EXPECT_TRUE(result.flags & ArbiterResult::kMotion);
  EXPECT_EQ(+result.spread, static_cast<u32>(0.01f * (1 << 24)));
}

// The light is missing while another device's measurement uses the front end. Here, it returns with the last frame of a
// five-second window.
TEST_F(Arbiter, IgnoresTheEarlierHeartRateAfterMissingLight) {
  run(160);
  frame.skips_network = true;
  EXPECT_EQ(run(40).front().confidence, 0);
  run(39);
  frame.skips_network = false;
  const ArbiterResult result = run(1).front();
  EXPECT_EQ(result.valid, 0);
  EXPECT_EQ(result.confidence, 0);
}

TEST_F(Arbiter, FlagsResultsWithTooManyUnusableFrames) {
  run(160);
  frame.number += 11;
  run(1);
  EXPECT_EQ(missing, 8u);
  EXPECT_TRUE(run(31).front().flags & kTooManyMissingSamples);
  EXPECT_FALSE(run(120).back().flags & kTooManyMissingSamples);
  frame.channels[1].is_flagged = true;
  const ArbiterResult result = run(40).front();
  EXPECT_TRUE(result.flags & kTooManyInvalidSamples);
  EXPECT_EQ(result.valid, 0);
  EXPECT_EQ(result.confidence, 0);
  EXPECT_EQ(result.heart_rate, 77);
}

TEST_F(Arbiter, DetectsEachFullSecondEvenIfAFrameIsMissing) {
  run(7);
  EXPECT_FALSE(arbiter.has_full_second_ended());
  ++frame.number;
  run(1);
  EXPECT_TRUE(arbiter.has_full_second_ended());
  run(1);
  EXPECT_FALSE(arbiter.has_full_second_ended());
}

TEST_F(Arbiter, DistinguishesAStrongPulseFromAmbientNoise) {
  const auto light = [&](float pulse, float noise) {
    for (u32 i = 0; i < 400; ++i) {
      const float wave = i % 8 < 4 ? 1.f : -1.f;
      for (auto& channel : frame.channels) {
        channel.dark = 10000 + noise * wave;
        channel.lit = channel.dark + 100000 + pulse * wave;
      }
      run(1);
    }
    return !(run(40).front().flags & ArbiterResult::kWeakSignal);
  };
  EXPECT_TRUE(light(1000, 0));
  EXPECT_FALSE(light(1000, 1000));
  EXPECT_FALSE(light(10, 0));
}

TEST_F(Arbiter, SmallMotionsIndicateThatTheWatchIsWorn) {
  frame.has_wear_sample = true;
  frame.activity = {0.0001f, 0.0001f, 0};
  EXPECT_EQ(run(20 * 49).back().wear_score, 0);
  const ArbiterResult still = run(60).back();
  EXPECT_GT(still.wear_score, 205);
  EXPECT_EQ(still.kind, ArbiterResult::kWatchIsWornResult);
  frame.activity.y = 0.5f;
  EXPECT_LT(run(1000).back().wear_score, 10);
}
