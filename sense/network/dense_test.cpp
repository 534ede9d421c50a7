#include "sense/network/dense.h"

#include <gtest/gtest.h>

#include "sense/network/native/tensor.h"

TEST(Dense, MultipliesEachInputVectorWithTheWeights) {
  constexpr u32 kInputs = 7, kOutputs = 6;  // not multiples of the vector size
  const std::vector<float> weights = arithmetic_sequence(kInputs * kOutputs, -2, 0.125f),
                           bias = arithmetic_sequence(kOutputs, 1);
  const std::vector<half> halves(weights.begin(), weights.end());
  Tensor in({1, 1, kInputs, 2, 1}, arithmetic_sequence(2 * kInputs, -3)), out({1, 1, kOutputs, 2, 1});
  for (const bool is_half : {false, true}) {
    nn_dense layer({.out_features = kOutputs, .in_features = kInputs});
    layer.bias = {bias.data(), kOutputs};
    layer.weights_f16 = {halves.data(), halves.size()};
    if (!is_half) layer.weights_f32 = {weights.data(), weights.size()};
    run(layer, {&out}, {&in});
    for (u32 i = 0; i < 2 * kOutputs; ++i) {
      float sum = 0;
      for (u32 k = 0; k < kInputs; ++k)
        sum += in.values[i / kOutputs * kInputs + k] * weights[i % kOutputs * kInputs + k];
      EXPECT_EQ(out.values[i], sum + bias[i % kOutputs]);
    }
  }
}

TEST(Dense, LooksUpTheColumnThatTheInputSelects) {
  const std::vector<float> weights = arithmetic_sequence(10);  // two rows of five
  Tensor in({1, 1, 1, 4, 1}, {2.6f, -1.7f, 99, 1.4f}), out({1, 1, 2, 4, 1});
  nn_dense layer(
      {.out_features = 2, .in_features = 5, .has_bias = false, .lookup = true, .round_index = true});
  layer.weights_f32 = {weights.data(), 10};
  run(layer, {&out}, {&in});
  EXPECT_EQ(out.result(), (std::vector<float>{3, 8, 0, 5, 4, 9, 1, 6}));
}

TEST(Dense, AppliesActivationFunctions) {
  const float identity[] = {1, 0, 0, 1}, bias_and_slopes[] = {0, 0, 2, 3};
  const struct {
    nn_dense_parameters parameters;
    std::vector<float> expected;
  } kCases[] = {
      {{.activation = nn_dense_parameters::rectifier}, {4, 0}},
      {{.activation = nn_dense_parameters::leaky_rectifier}, {4, -2}},
      {{.prelu = true}, {4, -24}},
  };
  for (auto [parameters, expected] : kCases) {
    parameters.out_features = parameters.in_features = 2;
    nn_dense layer(parameters);
    layer.weights_f32 = {identity, 4};
    layer.bias = {bias_and_slopes, 4};
    Tensor in({1, 1, 2, 1, 1}, {4, -8}), out({1, 1, 2, 1, 1});
    run(layer, {&out}, {&in});
    EXPECT_EQ(out.result(), expected);
  }
}
