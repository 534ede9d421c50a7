#include "tools/make_touch_weights/network.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <span>

namespace {
// Each node has the values of several examples, which are calculated together.
constexpr u32 kLaneCount = 8;
using Lanes [[gnu::vector_size(kLaneCount * sizeof(float))]] = float;

// A frame that is surrounded by zeros.
constexpr u32 kStride = 8;
using Plane = std::array<Lanes, (kCleanGlassRowCount + 2) * kStride>;

template <typename Visit>
void for_each_node(Visit visit) {
  for (u32 row = 1; row <= kCleanGlassRowCount; ++row)
    for (u32 column = 1; column <= kCleanGlassColumnCount; ++column) visit(row * kStride + column);
}
// Returns one of the 3 x 3 nodes around a node, in the order of the filters' weights.
constexpr u32 neighbour(u32 node, u32 i) { return node + i / 3 * kStride + i % 3 - kStride - 1; }
// Weights are copied before loops, so that the compiler can keep them in registers.
template <std::size_t kSize>
std::array<float, kSize> to_array(const float* values) {
  std::array<float, kSize> copy;
  std::copy_n(values, kSize, copy.begin());
  return copy;
}
float total(const Lanes& lanes) {
  float sum = 0;
  for (u32 i = 0; i < kLaneCount; ++i) sum += lanes[i];
  return sum;
}

// The weights of a layer, or the gradients of the error with respect to them.
struct LayerWeights {
  float *filters, *mixing, *biases;
};
std::array<LayerWeights, 4> layers_of(FrameDenoisingWeights& all) {
  return {{{all.first, all.scales, all.biases},
           {all.second[0], all.mixing2[0], all.biases2},
           {all.third[0], all.mixing3[0], all.biases3},
           {all.fourth[0], all.mixing4, &all.bias4}}};
}

// Filters each input separately, then mixes the results.
template <u32 kInputs, u32 kOutputs, bool kIsRectified = true>
struct Layer {
  void calculate(const LayerWeights& weights, const Plane* inputs, Plane* outputs) {
    for (u32 i = 0; i < kInputs; ++i) {
      const auto filter = to_array<9>(&weights.filters[9 * i]);
      for_each_node([&](u32 node) {
        Lanes sum = {};
        for (u32 j = 0; j < 9; ++j) sum += filter[j] * inputs[i][neighbour(node, j)];
        filtered[i][node] = sum;
      });
    }
    for (u32 i = 0; i < kOutputs; ++i) {
      const auto mixing = to_array<kInputs>(&weights.mixing[kInputs * i]);
      const Lanes bias = Lanes{} + weights.biases[i];
      for_each_node([&](u32 node) {
        Lanes sum = bias;
        for (u32 j = 0; j < kInputs; ++j) sum += mixing[j] * filtered[j][node];
        outputs[i][node] = kIsRectified ? (sum > 0 ? sum : Lanes{}) : sum;
      });
    }
  }

  // Adds the gradients of the error with respect to the weights and inputs. `output_gradients` are those of the
  // outputs.
  void backpropagate(const LayerWeights& weights, const Plane* inputs, const Plane* outputs,
                     const Plane* output_gradients, const LayerWeights& gradients,
                     Plane* input_gradients) const {
    std::array<Plane, kInputs> filtered_gradients = {};
    for (u32 i = 0; i < kOutputs; ++i) {
      const auto mixing = to_array<kInputs>(&weights.mixing[kInputs * i]);
      std::array<Lanes, kInputs> mixing_gradients = {};
      Lanes bias_gradient = {};
      for_each_node([&](u32 node) {
        Lanes gradient = output_gradients[i][node];
        if (kIsRectified) gradient = outputs[i][node] > 0 ? gradient : Lanes{};
        bias_gradient += gradient;
        for (u32 j = 0; j < kInputs; ++j) {
          mixing_gradients[j] += gradient * filtered[j][node];
          filtered_gradients[j][node] += mixing[j] * gradient;
        }
      });
      gradients.biases[i] += total(bias_gradient);
      for (u32 j = 0; j < kInputs; ++j) gradients.mixing[kInputs * i + j] += total(mixing_gradients[j]);
    }
    for (u32 i = 0; i < kInputs; ++i) {
      const auto filter = to_array<9>(&weights.filters[9 * i]);
      std::array<Lanes, 9> filter_gradients = {};
      for_each_node([&](u32 node) {
        const Lanes gradient = filtered_gradients[i][node];
        for (u32 j = 0; j < 9; ++j) {
          filter_gradients[j] += gradient * inputs[i][neighbour(node, j)];
          if (input_gradients) input_gradients[i][neighbour(node, j)] += filter[j] * gradient;
        }
      });
      for (u32 j = 0; j < 9; ++j) gradients.filters[9 * i + j] += total(filter_gradients[j]);
    }
  }

  std::array<Plane, kInputs> filtered = {};
};

class Network {
 public:
  explicit Network(float importance_of_touched) : importance_of_touched_(importance_of_touched) {}

  // Adds the gradients of some examples' error with respect to the weights.
  void add_gradients(FrameDenoisingWeights& weights, const std::array<const Example*, kLaneCount>& examples,
                     FrameDenoisingWeights& gradients) {
    const auto layers = layers_of(weights), layer_gradients = layers_of(gradients);
    const auto load = [&](const FramePlane Example::*values, Plane& plane) {
      for_each_node([&](u32 node) {
        for (u32 i = 0; i < kLaneCount; ++i)
          plane[node][i] = (examples[i]->*values)[node / kStride - 1][node % kStride - 1];
      });
    };
    load(&Example::noisy, input_);
    load(&Example::clean, wanted_);
    load(&Example::lowest, lowest_);
    load(&Example::highest, highest_);
    Plane* const second = &features_[4];  // the last layer uses the results of the second and of the third
    first_.calculate(layers[0], &input_, expanded_.data());
    second_.calculate(layers[1], expanded_.data(), second);
    third_.calculate(layers[2], second, features_.data());
    last_.calculate(layers[3], features_.data(), &noise_);

    // The error contains the squares of all differences, which count more where a finger is, and the distances beyond
    // the example's limits. A lost contact is worse than a false one. Values far beyond a limit hardly influence the
    // weights, because the network cannot correct them without damaging other frames.
    constexpr float kTouched = 0.03f, kLost = 0.4f, kFalse = 0.1f, kFar = 150;
    Lanes count;
    for (u32 i = 0; i < kLaneCount; ++i) count[i] = examples[i]->count;
    // Returns the gradient of the error of a value that is beyond a limit by `distance`.
    const auto gradient_beyond = [&](const Lanes& distance, float importance) {
      const Lanes far = distance / count / kFar;
      return distance > 0 ? importance / count / (1 + far * far) : Lanes{};
    };
    Plane noise_gradients = {};
    for_each_node([&](u32 node) {
      const Lanes result = input_[node] - noise_[node], difference = result - wanted_[node];
      const Lanes missing = lowest_[node] - result, excess = result - highest_[node];
      const Lanes weight = wanted_[node] > kTouched ? Lanes{} + importance_of_touched_ : Lanes{} + 1;
      noise_gradients[node] =
          -2 * weight * difference + gradient_beyond(missing, kLost) - gradient_beyond(excess, kFalse);
    });
    std::array<Plane, 8> feature_gradients = {};
    std::array<Plane, 4> expanded_gradients = {};
    last_.backpropagate(layers[3], features_.data(), &noise_, &noise_gradients, layer_gradients[3],
                        feature_gradients.data());
    third_.backpropagate(layers[2], second, features_.data(), feature_gradients.data(), layer_gradients[2],
                         &feature_gradients[4]);
    second_.backpropagate(layers[1], expanded_.data(), second, &feature_gradients[4], layer_gradients[1],
                          expanded_gradients.data());
    first_.backpropagate(layers[0], &input_, expanded_.data(), expanded_gradients.data(), layer_gradients[0],
                         nullptr);
  }

 private:
  const float importance_of_touched_;
  Plane input_ = {}, wanted_ = {}, lowest_ = {}, highest_ = {}, noise_ = {};
  std::array<Plane, 4> expanded_ = {};
  std::array<Plane, 8> features_ = {};
  Layer<1, 4> first_;
  Layer<4, 4> second_, third_;
  Layer<8, 1, false> last_;
};

constexpr u32 kWeightCount = sizeof(FrameDenoisingWeights) / sizeof(float);
std::span<float, kWeightCount> values_of(FrameDenoisingWeights& weights) {
  return std::span<float, kWeightCount>(reinterpret_cast<float*>(&weights), kWeightCount);
}

// At the beginning, each filter mostly returns the node itself. Otherwise, many searches end early with a poor result.
FrameDenoisingWeights random_weights(std::mt19937& random) {
  FrameDenoisingWeights weights;
  std::normal_distribution<float> normal(0, 0.1f);
  for (float& value : values_of(weights)) value = normal(random);
  constexpr u32 kMiddle = 4;
  ++weights.first[kMiddle];
  for (u32 i = 0; i < 4; ++i) ++weights.second[i][kMiddle], ++weights.third[i][kMiddle];
  for (auto& filter : weights.fourth) ++filter[kMiddle];
  return weights;
}
}  // namespace

// Uses the method Adam: the step size of each weight depends on its previous gradients.
FrameDenoisingWeights train(const std::vector<Example>& examples, const TrainingSettings& settings) {
  constexpr u32 kSteps = 400'000, kBatch = 32;
  constexpr double kFastest = 0.002, kKeptMean = 0.9, kKeptSquare = 0.999;
  std::mt19937 random(settings.seed);
  FrameDenoisingWeights weights = random_weights(random);
  std::array<double, kWeightCount> means = {}, squares = {};
  std::uniform_int_distribution<std::size_t> any(0, examples.size() - 1);
  Network network(settings.importance_of_touched);
  for (u32 step = 1; step <= kSteps; ++step) {
    FrameDenoisingWeights gradients = {};
    for (u32 i = 0; i < kBatch; i += kLaneCount) {
      std::array<const Example*, kLaneCount> chosen;
      for (const Example*& example : chosen) example = &examples[any(random)];
      network.add_gradients(weights, chosen, gradients);
    }
    const double speed = kFastest * (1 + std::cos(std::numbers::pi * step / kSteps)) / 2;
    const double mean_share = 1 - std::pow(kKeptMean, step), square_share = 1 - std::pow(kKeptSquare, step);
    for (u32 i = 0; i < kWeightCount; ++i) {
      const double gradient = values_of(gradients)[i] / kBatch;
      means[i] = kKeptMean * means[i] + (1 - kKeptMean) * gradient;
      squares[i] = kKeptSquare * squares[i] + (1 - kKeptSquare) * gradient * gradient;
      values_of(weights)[i] -=
          static_cast<float>(speed * means[i] / mean_share / (std::sqrt(squares[i] / square_share) + 1e-8));
    }
  }
  return weights;
}
