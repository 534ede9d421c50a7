#include "tools/make_heart_rate_weights/training.h"

#include <algorithm>
#include <barrier>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <thread>

#include "tools/make_heart_rate_weights/weights_file.h"

namespace {
constexpr u32 kSubjectGroupCount = 8;  // of 16 people, who are simulated at the same time

// More people run, have unusual heart rates, cold skin or a loose strap.
constexpr Population kActivePeople{.athletes = 0.45f,
                                   .least_activity = 0.3f,
                                   .fitting_rates = 0.35f,
                                   .rates_like_steps = 0.08f,
                                   .rates_like_strides = 0.04f,
                                   .least_artefacts = 0.5f,
                                   .most_artefacts = 10,
                                   .most_noise = 0.8f,
                                   .most_looseness = 0.6f};
// Without enough runners with such heart rates, the network estimates rates above 180 or below 60 as more common ones.
constexpr Population kActivePeopleWithExtremeRates = [] {
  Population people = kActivePeople;
  people.athletes = 0.55f;
  people.least_max_rate = 160;
  people.extreme_rates = 0.35f;
  people.least_duration = 40;
  people.most_duration = 300;
  return people;
}();

// What the network learns in a stage. Its confidence decides whether the firmware accepts an estimate.
enum class LearnedOutputs : u8 { kSteps, kHeartRateAndSteps, kHeartRateAndConfidence };

struct Stage {
  u32 steps, seconds;  // seconds that each person is watched
  float speed;         // learning rate at the beginning
  // See simulate_wearers(). The last one is reached after a third of the stage.
  float first_hardness, last_hardness;
  LearnedOutputs learned_outputs = LearnedOutputs::kHeartRateAndSteps;
  Population people = {};
  u32 last_step = steps;  // a stage may end before its learning rate has fallen
};
// The network has to recognise steps and an undisturbed pulse before it can learn to distinguish them.
constexpr Stage kTrainingStages[] = {
    {1500, 56, 4e-3f, 1, 1, LearnedOutputs::kSteps},
    {2500, 40, 3e-3f, 0, 0},
    {6000, 96, 2e-3f, 0.15f, 1},
    {30000, 256, 1.5e-3f, 1, 1},
};
// Each of these stages begins with the weights as they are stored, so that it can be repeated without the others.
constexpr Stage kRefinementStages[] = {
    {13000, 256, 1.2e-3f, 1, 1, LearnedOutputs::kHeartRateAndConfidence, kActivePeople, 5200},
    {10000, 256, 1e-3f, 1, 1, LearnedOutputs::kHeartRateAndConfidence, kActivePeopleWithExtremeRates},
};
constexpr u32 kMaxObservationSeconds = std::ranges::max(kTrainingStages, {}, &Stage::seconds).seconds;

// Writes the gradients of the error with respect to the logarithms of the shares. Without a heart rate, all rates
// should be equally likely, so that the firmware does not accept any.
void write_gradients(const Lanes* logarithms, Lanes truth, Lanes* gradients) {
  constexpr float kDeviation = 1.5f;  // of the wanted distribution around the heart rate
  Lanes largest = logarithms[0], sum = {}, wanted_sum = {};
  for (u32 i = 1; i < kHeartRateCount; ++i) largest = max_of(largest, logarithms[i]);
  Lanes shares[kHeartRateCount], wanted[kHeartRateCount], costs[kHeartRateCount], cost = {};
  for (u32 i = 0; i < kHeartRateCount; ++i) {
    const Lanes distance = (kLowestHeartRate + static_cast<float>(i) - truth) / kDeviation;
    wanted[i] = truth > 0 ? exponential(distance * distance / -2) : broadcast(1);
    wanted_sum += wanted[i];
    shares[i] = exponential(logarithms[i] - largest);
    sum += shares[i];
  }
  // Wrong rates cost more if their share is large, and if they are far away from the heart rate. The network therefore
  // distributes the shares among more rates when it is unsure.
  constexpr float kWrong = 10, kConfidence = 40, kDistance = 0.03f;
  for (u32 i = 0; i < kHeartRateCount; ++i) {
    shares[i] /= sum;
    const Lanes difference = kLowestHeartRate + static_cast<float>(i) - truth,
                distance = max_of(difference, -difference);
    costs[i] = (distance > kWrong ? kConfidence * shares[i] : Lanes{}) +
               (truth > 0 ? kDistance * distance : Lanes{});
    cost += shares[i] * costs[i];
  }
  for (u32 i = 0; i < kHeartRateCount; ++i)
    gradients[i] = shares[i] - wanted[i] / wanted_sum + shares[i] * (costs[i] - cost);
}

// Adds the gradients of the cost of accepted errors. The firmware accepts the most likely rate if its share is at least
// kAccepted. This share should therefore be smaller if the expected error is larger than the tolerated one.
void add_acceptance_gradients(const Lanes* logarithms, Lanes truth, Lanes* gradients) {
  constexpr float kAccepted = 0.06f, kTransition = 0.015f, kImportance = 0.1f;
  constexpr float kTolerated = 8, kMaxError = 60, kErrorWithoutPulse = 30;
  Lanes largest = logarithms[0], best = {}, sum = {}, shares[kHeartRateCount];
  for (u32 i = 1; i < kHeartRateCount; ++i) {
    best = logarithms[i] > largest ? broadcast(static_cast<float>(i)) : best;
    largest = max_of(largest, logarithms[i]);
  }
  for (u32 i = 0; i < kHeartRateCount; ++i) sum += shares[i] = exponential(logarithms[i] - largest);
  const Lanes share = 1 / sum, accepted = sigmoid((share - kAccepted) / kTransition);
  const Lanes difference = kLowestHeartRate + best - truth;
  const Lanes error = truth > 0 ? min_of(max_of(difference, -difference), broadcast(kMaxError))
                                : broadcast(kErrorWithoutPulse);
  const Lanes slope = kImportance * (error - kTolerated) * accepted * (1 - accepted) / kTransition * share;
  for (u32 i = 0; i < kHeartRateCount; ++i)
    gradients[i] += slope * ((best == static_cast<float>(i) ? broadcast(1) : Lanes{}) - shares[i] * share);
}

void add_gradients(const Weights& weights, const Stage& stage, const ExpectedResults& truth,
                   HeartRateNetwork& network, Weights& gradients) {
  const float step_importance = stage.learned_outputs == LearnedOutputs::kSteps ? 1 : 0.3f;
  network.run(weights, stage.seconds);
  network.add_gradients(weights, stage.seconds, gradients, [&](u32 second, Lanes* heart_rates, Lanes* steps) {
    if (second < kWarmUpSeconds) return;
    if (stage.learned_outputs != LearnedOutputs::kSteps)
      write_gradients(network.heart_rates(second), truth.heart_rates[second], heart_rates);
    if (stage.learned_outputs == LearnedOutputs::kHeartRateAndConfidence) {
      add_acceptance_gradients(network.heart_rates(second), truth.heart_rates[second], heart_rates);
      return;
    }
    write_gradients(network.steps(second), truth.steps[second], steps);
    const Lanes importance = truth.steps[second] > 0 ? broadcast(step_importance) : Lanes{};
    for (u32 i = 0; i < kHeartRateCount; ++i) steps[i] *= importance;
  });
}

// Random weights that preserve the signals' strength from layer to layer. Otherwise, the last layers learn nothing.
Weights random_weights(u32 seed) {
  using namespace heart_rate_network;
  Weights weights;
  std::mt19937 random(seed);
  std::normal_distribution<float> normal;
  float *next = weights.begin(), *parameters = next + Weights::parameters();
  for (const Step& step : kNetworkSteps) {
    const u32 inputs = kBlobs[step.bottoms.numbers[0]].channels,
              outputs = kBlobs[step.tops.numbers[0]].channels;
    const auto [count, parameter_count] = count_weights(step);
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

struct SubjectGroup {
  explicit SubjectGroup(u32 seed) : random(seed) {}
  Random random;
  HeartRateNetwork network{kMaxObservationSeconds};
  Weights gradients;
};

using SubjectGroups = std::vector<std::unique_ptr<SubjectGroup>>;

SubjectGroups make_subject_groups(u32 seed) {
  SubjectGroups groups;
  for (u32 i = 0; i < kSubjectGroupCount; ++i)
    groups.push_back(std::make_unique<SubjectGroup>(seed * kSubjectGroupCount + i));
  return groups;
}

class Training {
 public:
  Training(SubjectGroups groups, const Weights& random_weights)
      : groups_(std::move(groups)), weights_(random_weights), optimiser_(weights_) {}

  // Calls `report` with the number of steps that are done.
  void run(const Stage& stage, const std::function<void(u32 steps)>& report) {
    u32 step = 0;
    float hardness = stage.first_hardness;
    std::barrier all_done(kSubjectGroupCount, [&]() noexcept {
      Weights sum;
      for (const auto& group : groups_)
        for (u32 i = 0; i < sum.size(); ++i)
          sum.begin()[i] +=
              std::exchange(group->gradients.begin()[i], 0) /
              static_cast<float>(kSubjectGroupCount * kLaneCount * (stage.seconds - kWarmUpSeconds));
      const float done = static_cast<float>(++step) / static_cast<float>(stage.steps);
      const float cosine = std::cos(std::numbers::pi_v<float> / 2 * done);
      optimiser_.step(sum, stage.speed * std::min(1.f, 20 * done) * (0.01f + 0.99f * cosine * cosine));
      hardness =
          stage.first_hardness + (stage.last_hardness - stage.first_hardness) * std::min(1.f, 3 * done);
      if (stage.learned_outputs != LearnedOutputs::kSteps && step % (stage.steps / 5) == 0) report(step);
    });
    std::vector<std::jthread> threads;
    for (const auto& group : groups_)
      threads.emplace_back([&] {
        while (step < stage.last_step) {
          const ExpectedResults truth =
              simulate_wearers(group->random, stage.seconds, hardness, group->network, stage.people);
          add_gradients(weights_, stage, truth, group->network, group->gradients);
          all_done.arrive_and_wait();
        }
      });
  }

  const Weights& result() const { return optimiser_.average(); }

 private:
  SubjectGroups groups_;  // each has a thread
  Weights weights_;
  Optimiser optimiser_;
};
}  // namespace

Weights train(u32 seed, const std::function<void(double done, const Weights&)>& report) {
  u32 all_steps = 0, done_steps = 0;
  for (const Stage& stage : kTrainingStages) all_steps += stage.last_step;
  for (const Stage& stage : kRefinementStages) all_steps += stage.last_step;
  const auto run = [&](Training& training, const Stage& stage) {
    training.run(stage, [&](u32 steps) {
      report(static_cast<double>(done_steps + steps) / all_steps, training.result());
    });
    done_steps += stage.last_step;
  };

  SubjectGroups groups = make_subject_groups(seed);
  Weights weights = random_weights(seed);
  simulate_wearers(groups[0]->random, kTrainingStages[1].seconds, 0, groups[0]->network);
  groups[0]->network.compute_normalisation(weights, kTrainingStages[1].seconds);
  {
    Training training(std::move(groups), weights);
    for (const Stage& stage : kTrainingStages) run(training, stage);
    weights = training.result();
  }
  for (const Stage& stage : kRefinementStages) {
    Training refinement(make_subject_groups(++seed), rounded_for_file(weights));
    run(refinement, stage);
    weights = refinement.result();
  }
  return weights;
}
