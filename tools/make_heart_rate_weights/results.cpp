#include "tools/make_heart_rate_weights/results.h"

#include <cmath>
#include <cstdio>

void TestResults::add(const HeartRateNetwork& network, const ExpectedResults& truth) {
  constexpr float kAccepted = 0.06f;  // the firmware ignores estimates with a lower probability
  constexpr float kWrong = 10, kFastestWalk = 130;
  for (u32 second = kWarmUpSeconds; second < truth.heart_rates.size(); ++second) {
    const Lanes* const rates = network.heart_rates(second);
    Lanes largest = rates[0], best = {}, sum = {};
    for (u32 i = 1; i < kHeartRateCount; ++i) {
      best = rates[i] > largest ? broadcast(static_cast<float>(i)) : best;
      largest = max_of(largest, rates[i]);
    }
    for (u32 i = 0; i < kHeartRateCount; ++i) sum += exponential(rates[i] - largest);
    for (u32 i = 0; i < kLaneCount; ++i) {
      const float rate = truth.heart_rates[second][i], steps = truth.steps[second][i];
      if (rate < 0) continue;
      Errors& errors = errors_[!rate                  ? kNotWorn
                               : !steps               ? kNoSteps
                               : steps < kFastestWalk ? kWalking
                                                      : kRunning];
      const float error = std::abs(kLowestHeartRate + best[i] - rate);
      ++errors.estimates;
      errors.sum += error;
      if (1 / sum[i] < kAccepted) continue;
      ++errors.accepted;
      errors.accepted_sum += error;
      errors.wrong += error > kWrong;
    }
  }
}

void TestResults::add(const TestResults& others) {
  for (u32 i = 0; i < kActivityCount; ++i) {
    errors_[i].estimates += others.errors_[i].estimates;
    errors_[i].accepted += others.errors_[i].accepted;
    errors_[i].wrong += others.errors_[i].wrong;
    errors_[i].sum += others.errors_[i].sum;
    errors_[i].accepted_sum += others.errors_[i].accepted_sum;
  }
}

void TestResults::print(const char* activity, const Errors& errors) {
  if (!errors.estimates) return;
  std::fprintf(stderr,
               "  %s: mean error %.1f/min; the firmware accepts %.0f %% of the estimates, with a mean error "
               "of %.1f/min, and "
               "%.1f %% of these are wrong\n",
               activity, errors.sum / errors.estimates, 100. * errors.accepted / errors.estimates,
               errors.accepted_sum / errors.accepted, 100. * errors.wrong / errors.accepted);
}

void TestResults::print() const {
  print("no steps", errors_[kNoSteps]);
  print("walking", errors_[kWalking]);
  print("running", errors_[kRunning]);
  const auto& [estimates, accepted, wrong, sum, accepted_sum] = errors_[kNotWorn];
  if (estimates)
    std::fprintf(stderr, "  not worn: the firmware accepts %.0f %% of the estimates\n",
                 100. * accepted / estimates);
}
