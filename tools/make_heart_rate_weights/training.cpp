#include "tools/make_heart_rate_weights/training.h"

#include <algorithm>
#include <barrier>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <thread>

namespace {
constexpr u32 kGroups = 8;  // of 16 people, who are simulated at the same time

struct Stage {
  u32 steps, seconds;                   // seconds that each person is watched
  float speed;                          // learning rate at the beginning
  float first_hardness, last_hardness;  // see simulate(); the last one is reached after a third of the stage
  bool has_light = true;                // without light, the network only learns to recognise steps
};
// The network has to recognise steps and an undisturbed pulse before it can learn to distinguish them.
constexpr Stage kStages[] = {
    {1500, 56, 4e-3f, 1, 1, false},
    {2500, 40, 3e-3f, 0, 0},
    {6000, 96, 2e-3f, 0.15f, 1},
    {30000, 256, 1.5e-3f, 1, 1},
};
constexpr u32 kLongest = std::ranges::max(kStages, {}, &Stage::seconds).seconds;

// Writes the gradients of the error with respect to the logarithms of the shares. Without a heart rate, all rates
// should be equally likely, so that the firmware does not accept any.
void write_gradients(const Lanes* logarithms, Lanes truth, Lanes* gradients) {
  constexpr float kDeviation = 1.5f;  // of the wanted distribution around the heart rate
  Lanes largest = logarithms[0], sum = {}, wanted_sum = {};
  for (u32 i = 1; i < kRates; ++i) largest = largest_of(largest, logarithms[i]);
  Lanes shares[kRates], wanted[kRates], costs[kRates], cost = {};
  for (u32 i = 0; i < kRates; ++i) {
    const Lanes distance = (kLowestRate + static_cast<float>(i) - truth) / kDeviation;
    wanted[i] = truth > 0 ? exponential(distance * distance / -2) : every(1);
    wanted_sum += wanted[i];
    shares[i] = exponential(logarithms[i] - largest);
    sum += shares[i];
  }
  // Wrong rates cost more if their share is large, and if they are far away from the heart rate. The network therefore
  // distributes the shares among more rates when it is unsure.
  constexpr float kWrong = 10, kConfidence = 40, kDistance = 0.03f;
  for (u32 i = 0; i < kRates; ++i) {
    shares[i] /= sum;
    const Lanes difference = kLowestRate + static_cast<float>(i) - truth,
                distance = largest_of(difference, -difference);
    costs[i] = (distance > kWrong ? kConfidence * shares[i] : Lanes{}) +
               (truth > 0 ? kDistance * distance : Lanes{});
    cost += shares[i] * costs[i];
  }
  for (u32 i = 0; i < kRates; ++i)
    gradients[i] = shares[i] - wanted[i] / wanted_sum + shares[i] * (costs[i] - cost);
}

void add_gradients(const Weights& weights, const Stage& stage, const Truth& truth, HeartRateNetwork& network,
                   Weights& gradients) {
  const float step_importance = stage.has_light ? 0.3f : 1;
  network.run(weights, stage.seconds);
  network.add_gradients(weights, stage.seconds, gradients, [&](u32 second, Lanes* heart_rates, Lanes* steps) {
    if (second < kWarmUp) return;
    if (stage.has_light) write_gradients(network.heart_rates(second), truth.heart_rates[second], heart_rates);
    write_gradients(network.steps(second), truth.steps[second], steps);
    const Lanes importance = truth.steps[second] > 0 ? every(step_importance) : Lanes{};
    for (u32 i = 0; i < kRates; ++i) steps[i] *= importance;
  });
}

// Random weights that preserve the signals' strength from layer to layer. Otherwise, the last layers learn nothing.
Weights first_weights(u32 seed) {
  using namespace heart_rate_network;
  Weights weights;
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  float *next = weights.begin(), *parameters = next + Weights::parameters();
  for (const Step& step : kSteps) {
    const u32 inputs = kBlobs[step.bottoms.numbers[0]].channels,
              outputs = kBlobs[step.tops.numbers[0]].channels;
    const auto [count, parameter_count] = weights_of(step);
    const auto fill = [&](float deviation) {
      std::generate_n(next, count, [&] { return deviation * normal(random); });
    };
    if (step.kind == Step::kConvolve) {
      const bool is_added =
          !(step.options & kRectified);  // to the block's input, which it should change only a little
      fill((is_added ? 0.3f : 1) * std::sqrt(2.f / static_cast<float>(inputs * step.kernel)));
    } else if (step.kind == Step::kRecur) {
      fill(0.58f / std::sqrt(static_cast<float>(outputs)));
      std::fill_n(parameters + outputs, outputs, 1.f);  // remembers for longer
    } else if (step.kind == Step::kDense) {
      fill(std::sqrt(2.f / static_cast<float>(inputs)));
    } else if (step.kind == Step::kNormalise) {
      for (u32 i = 0; i < parameter_count; i += 4)
        parameters[i] = parameters[i + 3] = 1;  // scale and deviation
    }
    next += count;
    parameters += parameter_count;
  }
  std::generate(weights.begin() + Weights::steps(), weights.begin() + weights.size(),
                [&] { return 0.3f * normal(random); });
  return weights;
}

// Changes the weights with the method Adam: the step size of each weight depends on its previous gradients.
class Optimiser {
 public:
  explicit Optimiser(Weights& weights) : weights_(weights), average_(weights) {}

  void step(const Weights& gradients, float speed) {
    constexpr float kKeptMean = 0.9f, kKeptSquare = 0.99f, kLongestStep = 1;
    ++steps_;
    float square = 0;
    for (u32 i = 0; i < weights_.size(); ++i) square += gradients.begin()[i] * gradients.begin()[i];
    const float factor = std::min(1.f, kLongestStep / std::sqrt(square));
    const float mean_share = 1 - std::pow(kKeptMean, steps_),
                square_share = 1 - std::pow(kKeptSquare, steps_);
    const float kept = std::min(0.999f, 1 - 9 / (steps_ + 9));
    for (u32 i = 0; i < weights_.size(); ++i) {
      const float gradient = factor * gradients.begin()[i];
      float &mean = means_.begin()[i], &deviation = squares_.begin()[i], &weight = weights_.begin()[i];
      mean += (1 - kKeptMean) * (gradient - mean);
      deviation += (1 - kKeptSquare) * (gradient * gradient - deviation);
      weight -= speed * mean / mean_share / (std::sqrt(deviation / square_share) + 1e-8f);
      average_.begin()[i] += (1 - kept) * (weight - average_.begin()[i]);
    }
  }
  // The average of the last thousand steps is better than the last one.
  const Weights& average() const { return average_; }

 private:
  Weights& weights_;
  Weights average_, means_, squares_;
  float steps_ = 0;
};

struct Group {
  explicit Group(u32 seed) : random(seed) {}
  Random random;
  HeartRateNetwork network{kLongest};
  Weights gradients;
};
}  // namespace

Weights train(u32 seed, const std::function<void(double done, const Weights&)>& report) {
  std::vector<std::unique_ptr<Group>> groups;
  for (u32 i = 0; i < kGroups; ++i) groups.push_back(std::make_unique<Group>(seed * kGroups + i));
  Weights weights = first_weights(seed);
  simulate(groups[0]->random, kStages[1].seconds, 0, groups[0]->network);
  groups[0]->network.measure_normalisation(weights, kStages[1].seconds);

  u32 all_steps = 0, done_steps = 0;
  for (const Stage& stage : kStages) all_steps += stage.steps;
  Optimiser optimiser(weights);
  for (const Stage& stage : kStages) {
    u32 step = 0;
    float hardness = stage.first_hardness;
    std::barrier all_done(kGroups, [&]() noexcept {
      Weights sum;
      for (const auto& group : groups)
        for (u32 i = 0; i < sum.size(); ++i)
          sum.begin()[i] += std::exchange(group->gradients.begin()[i], 0) /
                            static_cast<float>(kGroups * kLanes * (stage.seconds - kWarmUp));
      const float done = static_cast<float>(++step) / static_cast<float>(stage.steps);
      const float cosine = std::cos(std::numbers::pi_v<float> / 2 * done);
      optimiser.step(sum, stage.speed * std::min(1.f, 20 * done) * (0.01f + 0.99f * cosine * cosine));
      hardness =
          stage.first_hardness + (stage.last_hardness - stage.first_hardness) * std::min(1.f, 3 * done);
      ++done_steps;
      if (stage.has_light && step % (stage.steps / 5) == 0)
        report(static_cast<double>(done_steps) / all_steps, optimiser.average());
    });
    std::vector<std::jthread> threads;
    for (const auto& group : groups)
      threads.emplace_back([&] {
        while (step < stage.steps) {
          const Truth truth = simulate(group->random, stage.seconds, hardness, group->network);
          add_gradients(weights, stage, truth, group->network, group->gradients);
          all_done.arrive_and_wait();
        }
      });
  }
  return optimiser.average();
}
