#include "hub/sensors/wake/model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "common/durations.h"
#include "hub/motion/native/wearer.h"

namespace {
using Point = std::array<float, 3>;
using soc::Wrist;

// Compares the incrementally calculated features with their definitions.
TEST(MotionStatistics, DescribeTheNewestAccelerations) {
  AccelerationStatistics statistics;
  std::vector<s16> x;
  for (int i = 0; i < 400; ++i) {
    const Point point{std::sin(0.1f * static_cast<float>(i)), 0.25f, -1};
    statistics.add(point);
    x.insert(x.begin(), static_cast<s16>(4096 * point[0]));
  }
  const auto& features = statistics.features();
  const auto mean = [&](int length) { return std::accumulate(x.begin(), x.begin() + length, 0.0) / length; };
  const auto deviation = [&](int length) {
    double squares = 0;
    for (int i = 0; i < length; ++i) squares += std::pow(x[i] - mean(length), 2);
    return 0.0001 + std::sqrt(squares / (length - 1));
  };
  EXPECT_NEAR(features[0], mean(10), 1);
  EXPECT_NEAR(features[3], mean(150), 1);
  EXPECT_EQ(features[22], *std::max_element(x.begin(), x.begin() + 10));
  EXPECT_EQ(features[28], *std::max_element(x.begin(), x.begin() + 80));
  EXPECT_EQ(features[103], *std::min_element(x.begin(), x.begin() + 10));
  EXPECT_NEAR(features[45], 4096 * std::log(std::fabs(mean(10) / mean(100))), 2);
  EXPECT_EQ(features[46], (mean(10) > 0) == (mean(100) > 0) ? 1 : -1);
  EXPECT_NEAR(features[124], 4096 * std::log(deviation(100) / deviation(150)), 2);
  EXPECT_EQ(features[144], 0) << "z is steady";
  EXPECT_EQ(features[156], -4096);
}

// Returns how long the host is woken while the wearer moves, in seconds.
double time_awake(const std::vector<Wrist::MovementPhase>& phases) {
  AccelerationStatistics statistics;
  WakePolicy policy;
  Wearer wearer(phases);
  u32 samples = 0;
  double seconds = 0;
  for (const Wrist::MovementPhase& phase : phases) seconds += phase.seconds;
  wearer.simulate(seconds, [&](const Wearer::Sample& sample) {
    const auto [x, y, z] = sample.acceleration;
    statistics.add({x, y, z});
    samples += policy.decide_wake(kWakeModel.probability(statistics.features()), sample.time);
  });
  return samples / 100.0;
}

TEST(WakeModel, WakesTheHostWhenTheWearerReadsTheWatch) {
  for (const auto posture : {Wrist::lowered, Wrist::forward})
    EXPECT_GT(time_awake({{posture, 1}, {Wrist::fidgeting, 5}, {Wrist::raised, 0.8}, {Wrist::still, 5}}), 2);
  EXPECT_GT(
      time_awake({{Wrist::lowered, 1}, {Wrist::walking, 5}, {Wrist::raised, 0.8}, {Wrist::fidgeting, 5}}), 2);
}

TEST(WakeModel, LetsTheHostSleepDuringOtherMovements) {
  constexpr double kMinute = 60;
  EXPECT_EQ(time_awake({{Wrist::still, kMinute}}), 0) << "lying on a table";
  EXPECT_EQ(time_awake({{Wrist::forward, 1}, {Wrist::fidgeting, kMinute}}), 0) << "typing";
  EXPECT_EQ(time_awake({{Wrist::lowered, 1}, {Wrist::walking, kMinute}}), 0);
  EXPECT_EQ(time_awake({{Wrist::forward, 1}, {Wrist::running, kMinute}}), 0);
}

TEST(WakePolicy, WakesTheHostIfTheProbabilityStaysHigh) {
  WakePolicy policy;
  EXPECT_FALSE(policy.decide_wake(0.85f, 0)) << "not above the threshold";
  EXPECT_EQ(policy.state, WakePolicy::kIdle);
  EXPECT_FALSE(policy.decide_wake(0.86f, kSecond));
  EXPECT_FALSE(policy.decide_wake(0.80f, 3 * kSecond));
  EXPECT_TRUE(policy.decide_wake(0.80f, 3 * kSecond + 10'000));
  EXPECT_TRUE(policy.decide_wake(0.80f, 3 * kSecond + 20'000));
  EXPECT_FALSE(policy.decide_wake(0.75f, 4 * kSecond));
  EXPECT_EQ(policy.state, WakePolicy::kIdle);
  EXPECT_FALSE(policy.decide_wake(0.80f, 5 * kSecond));
}
}  // namespace
