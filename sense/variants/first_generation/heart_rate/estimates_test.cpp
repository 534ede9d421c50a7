// Checks the trained network: passes the light and the acceleration of a simulated wrist to the Variance Arbiter and
// compares its estimates with the wearer's heart rate.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "sense/heart_rate/native/pulse.h"
#include "sense/variants/first_generation/heart_rate/variance_arbiter.h"

namespace {
constexpr u32 kFrames = 8;    // per second
constexpr u32 kSeconds = 60;  // of the simulation
constexpr s32 kAccepted = 6;  // in percent; the arbiter ignores estimates with a lower confidence

struct Wearer {
  float heart_rate;
  float steps;  // per minute; 0: the wearer rests
  float swing;  // amplitude of the arm's acceleration in g
};

// Returns the estimates of the last 20 seconds. Movements change the light about as much as the pulse does. After
// `worn` seconds, the wearer takes the watch off. `returned` is the share of the light that then still returns, for
// example from a table.
std::vector<HeartRateEstimate> estimates_for(const Wearer& wearer, u32 worn = kSeconds, float returned = 0) {
  constexpr float kLight = 2'000'000, kDark = 50'000, kDisturbance = 0.005f;
  constexpr u32 kEvaluated = 20;
  std::vector<u8> memory(nn_network_size());
  VarianceArbiter arbiter(nn_instance_create(memory.data()));
  SimulatedPulse pulse;
  pulse.beats_per_minute = wearer.heart_rate;
  pulse.depth = 0.01f;
  // Each stride consists of two steps. The arm swings once per stride, and each step shakes it.
  const auto wave = [&](double time, double phase) {
    const double angle = std::numbers::pi * wearer.steps / 60 * time;
    return static_cast<float>(std::sin(angle + phase) + 0.8 * std::sin(2 * angle + 3 * phase));
  };

  std::vector<HeartRateEstimate> estimates;
  ArbiterFrame frame{.time = 1'000'000};
  for (u32 i = 0; i < kSeconds * kFrames; ++i) {
    ++frame.number;
    frame.time += 24'000'000 / kFrames;
    const double time = (i + 1.0) / kFrames;
    float light = kLight * (pulse.reflected_light_share_after(1.0 / kFrames) +
                            wearer.swing * kDisturbance * wave(time, 0.7));
    if (time > worn) light = kLight * returned;
    for (ArbiterFrame::Channel& channel : frame.channels) channel = {.dark = kDark, .lit = kDark + light};
    for (u32 row = 0; row < ArbiterFrame::kMotionSampleCount; ++row) {
      const double then = time - (ArbiterFrame::kMotionSampleCount - 1.0 - row) / 32;
      frame.motion[row] = {wearer.swing * wave(then, 0), wearer.swing * 0.5f * wave(then, 1), 1};
    }
    arbiter.add(frame);
    if (arbiter.has_full_second_ended() && i >= (kSeconds - kEvaluated) * kFrames)
      estimates.push_back(arbiter.estimate());
  }
  return estimates;
}
}  // namespace

TEST(HeartRateEstimates, MatchTheWearersPulse) {
  constexpr Wearer kWearers[] = {{48, 0, 0},  {65, 0, 0},      {90, 0, 0},      {130, 0, 0},
                                 {170, 0, 0}, {80, 104, 0.3f}, {95, 112, 0.3f}, {125, 160, 0.8f}};
  for (const Wearer& wearer : kWearers)
    for (const HeartRateEstimate& estimate : estimates_for(wearer)) {
      EXPECT_NEAR(estimate.heart_rate, wearer.heart_rate, 5) << wearer.steps << " steps";
      EXPECT_GE(estimate.confidence, kAccepted) << wearer.heart_rate;
    }
}

TEST(HeartRateEstimates, AreUnreliableAfterTheWatchIsTakenOff) {
  constexpr u32 kWorn = 25;
  for (const float returned : {0.0f, 0.3f, 1.0f})
    for (const HeartRateEstimate& estimate : estimates_for({.heart_rate = 68}, kWorn, returned))
      EXPECT_LT(estimate.confidence, kAccepted) << estimate.heart_rate;
}

// Strong movements can hide the pulse. Estimates may then be wrong, but rarely with a high confidence.
TEST(HeartRateEstimates, AreRarelyWrongWithHighConfidence) {
  constexpr s32 kHigh = 10, kWrong = 10;
  constexpr struct { float steps, swing; } kMovements[] = {{110, 0.8f}, {165, 2}, {180, 2}};
  u32 count = 0, wrong = 0;
  for (const auto& [steps, swing] : kMovements)
    for (const float heart_rate : {95, 125, 155, 175})
      for (const HeartRateEstimate& estimate : estimates_for({heart_rate, steps, swing})) {
        ++count;
        wrong += estimate.confidence >= kHigh &&
                 std::abs(static_cast<float>(estimate.heart_rate) - heart_rate) > kWrong;
      }
  EXPECT_LT(20 * wrong, count);
}
