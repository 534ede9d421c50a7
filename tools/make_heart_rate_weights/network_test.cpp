// Compares the network that learns with the firmware's network, and its gradients with differences.
// needs: tools/make_heart_rate_weights/products.cpp
#include "tools/make_heart_rate_weights/network.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "sense/network/heart_rate_network.h"
#include "tools/make_heart_rate_weights/random.h"
#include "tools/make_heart_rate_weights/weights_file.h"

namespace {
constexpr u32 kSeconds = 32;

void fill(SignalRows& series, Random& random) {
  for (u32 row = 0; row < kSeconds * kInputRows; ++row)
    for (u32 i = 0; i < series.channels(); ++i) series.row(row)[i] = 0.3f * random.normal();
}

// Gives a second of one person's input to the firmware's network.
void copy_second(const SignalRows& series, u32 second, std::span<float> input) {
  for (u32 i = 0; i < input.size(); ++i)
    input[i] = series.row(second * kInputRows + i / series.channels())[i % series.channels()][0];
}
}  // namespace

TEST(HeartRateTraining, UsesTheNetworkOfTheFirmware) {
  HeartRateNetwork network(kSeconds);
  Random random(1);
  fill(network.light(), random);
  fill(network.motion(), random);
  network.run(load_current_weights(), kSeconds);

  std::vector<u8> memory(nn_network_size());
  nn_network* const firmware = nn_network_build(memory.data());
  std::vector<float> states[kRecurrentStateCount];
  for (u32 second = 0; second < kSeconds; ++second) {
    copy_second(network.light(), second, nn_blob_by_index(firmware, kLightInput));
    copy_second(network.motion(), second, nn_blob_by_index(firmware, kMotionInput));
    for (u32 i = 0; i < kRecurrentStateCount; ++i) {
      const std::span<float> state = nn_blob_by_index(firmware, kRecurrentStates + i);
      if (second <= kWarmUpSeconds)
        std::ranges::fill(state, 0);
      else
        std::ranges::copy(states[i], state.begin());
    }
    nn_layers_run(firmware);
    for (u32 i = 0; i < kRecurrentStateCount; ++i) {
      const std::span<float> state = nn_blob_by_index(firmware, kNewRecurrentStates + i);
      states[i].assign(state.begin(), state.end());
    }
    if (second < kWarmUpSeconds) continue;
    const std::span<float> shares = nn_blob_by_index(firmware, kHeartRateProbabilities);
    const Lanes* const logarithms = network.heart_rates(second);
    for (u32 i = 1; i < kHeartRateCount; ++i)
      ASSERT_NEAR(std::log(shares[i] / shares[0]), logarithms[i][0] - logarithms[0][0], 1e-3) << second;
  }
}

TEST(HeartRateTraining, GradientsPredictHowResultsChange) {
  HeartRateNetwork network(kSeconds);
  Random random(2);
  fill(network.light(), random);
  fill(network.motion(), random);
  Weights weights = load_current_weights(), gradients;
  // The sum of some outputs
  const auto result = [&] {
    network.run(weights, kSeconds);
    double sum = 0;
    for (u32 second = kWarmUpSeconds; second < kSeconds; ++second)
      sum += total(network.heart_rates(second)[second]) + total(network.steps(second)[second]);
    return sum;
  };
  result();
  network.add_gradients(weights, kSeconds, gradients, [](u32 second, Lanes* heart_rates, Lanes* steps) {
    if (second >= kWarmUpSeconds) heart_rates[second] = steps[second] = broadcast(1);
  });

  // Changes all weights a little, in the direction that changes the result most.
  double square = 0;
  for (u32 i = 0; i < weights.size(); ++i) square += std::pow(gradients.begin()[i], 2);
  const double length = 1e-3 / std::sqrt(square);
  const auto move = [&](double distance) {
    for (u32 i = 0; i < weights.size(); ++i)
      weights.begin()[i] += static_cast<float>(distance * length * gradients.begin()[i]);
    return result();
  };
  const double higher = move(1), lower = move(-2);
  EXPECT_NEAR((higher - lower) / (2 * length * square), 1, 0.02);
}

// The last stages of the training can therefore begin with the weights of the file.
TEST(HeartRateTraining, RoundingKeepsStoredWeights) {
  const Weights weights = load_current_weights(), rounded = rounded_for_file(weights);
  EXPECT_TRUE(std::equal(weights.begin(), weights.begin() + Weights::steps(), rounded.begin()));
}
