// Usage: make_heart_rate_weights > sense/network/heart_rate_weights.inc
//
// Trains the heart-rate network of the sensing images with simulated people, and prints what it achieves with others.
// This takes an hour on eight processors. Each run on the same kind of processor writes the same weights.
//
// The training has six stages, which make_heart_rate_weights/training.cpp defines. The network learns
//   1. to recognise steps in the acceleration,
//   2. to find a pulse that nothing hides,
//   3. to distinguish the pulse from disturbances, which become stronger,
//   4. to follow the pulse for four minutes, through rest and exercise,
//   5. to deal with difficult cases, such as unusual heart rates, cold skin and loose straps, and to report a low confidence
//      if it expects a large error,
//   6. to recognise very high and very low heart rates of runners.
//
// Usage: make_heart_rate_weights --test [FOLDER]
//
// Prints what the present weights achieve with simulated people, or with recordings of real people
// (make_heart_rate_weights/recordings.h).
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <future>
#include <span>
#include <vector>

#include "tools/make_heart_rate_weights/recordings.h"
#include "tools/make_heart_rate_weights/results.h"
#include "tools/make_heart_rate_weights/training.h"
#include "tools/make_heart_rate_weights/weights_file.h"

namespace {
constexpr u32 kTrainingSeed = 1, kTestSeed = 1'000'000;

void test(const Weights& weights) {
  constexpr u32 kSeconds = 304, kGroups = 64, kThreads = 8;
  std::vector<std::future<TestResults>> tests;
  for (u32 i = 0; i < kThreads; ++i)
    tests.push_back(std::async(std::launch::async, [&weights, i] {
      HeartRateNetwork network(kSeconds);
      TestResults results;
      for (u32 group = i; group < kGroups; group += kThreads) {
        Random random(kTestSeed + group);
        const ExpectedResults truth = simulate_wearers(random, kSeconds, 1, network);
        network.run(weights, kSeconds);
        results.add(network, truth);
      }
      return results;
    }));
  TestResults results;
  for (auto& test : tests) results.add(test.get());
  results.print();
}

void test(const Weights& weights, const char* folder) {
  TestResults results;
  const std::vector<Recording> recordings = read_recordings(folder);
  for (std::span<const Recording> rest = recordings; !rest.empty();) {
    const auto group = rest.first(std::min<std::size_t>(rest.size(), kLaneCount));
    const u32 seconds = std::ranges::max(group, {}, &Recording::seconds).seconds();
    const u32 slices = (seconds + HeartRateNetwork::kSliceLength - 1) / HeartRateNetwork::kSliceLength;
    HeartRateNetwork network(slices * HeartRateNetwork::kSliceLength);
    const ExpectedResults truth = add_recordings(group, slices * HeartRateNetwork::kSliceLength, network);
    network.run(weights, slices * HeartRateNetwork::kSliceLength);
    results.add(network, truth);
    rest = rest.subspan(group.size());
  }
  results.print();
}
}  // namespace

int main(int count, char** arguments) {
  if (count > 1 && std::strcmp(arguments[1], "--test")) {
    std::fprintf(
        stderr, "Unknown option %s. The beginning of tools/make_heart_rate_weights.cpp describes the usage\n",
        arguments[1]);
    return 1;
  }
  if (count > 2) {
    test(load_current_weights(), arguments[2]);
  } else if (count > 1) {
    test(load_current_weights());
  } else {
    print(train(kTrainingSeed, [](double done, const Weights& weights) {
      std::fprintf(stderr, "%.0f %% of the training is done.\n", 100 * done);
      test(weights);
    }));
  }
}
