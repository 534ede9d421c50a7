#include "sense/network/normalisation.h"

#include <gtest/gtest.h>

#include <cmath>

#include "sense/network/activation.h"
#include "sense/network/native/tensor.h"

TEST(BatchNormalization, UsesTheCoefficientsOfEachChannel) {
  const nn_batch_normalization::Coefficients coefficients[] = {{2, 1, 3, 4}, {1, 0, 0, -1}};
  nn_batch_normalization layer(2, true);
  layer.batchnorm_coefs = {coefficients, 2};
  Tensor in({1, 1, 3, 2, 1}, {7, 8, 9, 3, -8, 9}), out({1, 1, 3, 2, 1}, arithmetic_sequence(6));
  testing::internal::CaptureStdout();
  run(layer, {&out}, {&in});
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "BN: Invalid K dimension 2 / 3 / 3");
  EXPECT_EQ(out.result(), (std::vector<float>{3, 0, 2, 1, 8, 5}));
}

TEST(BatchNormalization, ReportsMissingCoefficients) {
  nn_batch_normalization layer(1);
  Tensor in({1, 1, 1, 1, 1}, {7}), out({1, 1, 1, 1, 1});
  testing::internal::CaptureStdout();
  run(layer, {&out}, {&in});
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "batchnorm_coefs is neither provided as a second input nor set as kernel property");
}

TEST(Softmax, NormalisesTheChannelsOfEachPosition) {
  Tensor in({3, 1, 3, 2, 1}, {1, 0, 0, 2, 0, 5, 3, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}), out({3, 1, 3, 2, 1});
  nn_softmax layer;
  run(layer, {&out}, {&in});
  EXPECT_NEAR(out.values[0], 0.0900, 1e-4);
  EXPECT_NEAR(out.values[3], 0.2447, 1e-4);
  EXPECT_NEAR(out.values[6], 0.6652, 1e-4);
  EXPECT_FLOAT_EQ(out.values[1], 1.f / 3);
  EXPECT_NEAR(out.values[17], 0.6652, 1e-4);
  nn_softmax logs(nn_softmax::softmax, true);
  run(logs, {&out}, {&in});
  EXPECT_NEAR(out.values[0], -2.4076, 1e-4);
  EXPECT_NEAR(out.values[6], -0.4076, 1e-4);
}

TEST(Softmax, AppliesALogisticFunctionIfItsModeSelectsOne) {
  Tensor in({1, 1, 3, 1, 1}, {-3, 0, 3}), out({1, 1, 3, 1, 1});
  nn_softmax hard(nn_softmax::hard_sigmoid), soft(nn_softmax::sigmoid);
  run(hard, {&out}, {&in});
  EXPECT_EQ(out.result(), (std::vector<float>{0, 0.5f, 1}));
  run(soft, {&out}, {&in});
  EXPECT_FLOAT_EQ(out.values[2], 0.95257413f);
}

TEST(ResidualAddition, ReplacesNegativeSumsByZero) {
  nn_residual_addition layer;
  Tensor a({2, 1, 1, 1, 1}, {1, -3}), b({2, 1, 1, 1, 1}, {2, 1}), out({2, 1, 1, 1, 1});
  run(layer, {&out}, {&a, &b});
  EXPECT_EQ(out.result(), (std::vector<float>{3, 0}));
  EXPECT_EQ(out.values[2], -77);
}

TEST(Activation, CalculatesTheSelectedFunction) {
  constexpr struct {
    nn_act act;
    float x, expected;
  } kCases[] = {
      {{0, 2, 3}, 0.1f, 0.582625f}, {{1, 1, 1}, -2, 0},   {{1, 1, 1}, NAN, 0}, {{2, 1, 1}, 0, 0.5f},
      {{3, 1, 1}, -3, 0},           {{3, 1, 1}, 0, 0.5f}, {{3, 1, 1}, 3, 1},   {{5, 0.5f, -1}, 0.2f, -1},
      {{5, 0.5f, -1}, 0.7f, 0.7f},  {{6, 3, 0}, 2, 6},    {{9, 1, 1}, 5, -77},
  };
  for (const auto& [act, x, expected] : kCases) {
    float result = -77;
    nn_activation_by_kind(&x, &result, 1, act);
    EXPECT_NEAR(result, expected, 1e-6) << act.kind << ' ' << x;
  }
}
