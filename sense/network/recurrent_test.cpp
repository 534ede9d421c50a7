#include "sense/network/recurrent.h"

#include <gtest/gtest.h>

#include <cmath>

#include "sense/network/native/tensor.h"

namespace {
constexpr u32 kHidden = 3, kInputs = 2, kSteps = 3;

struct Recurrent : ::testing::Test {
  nn_recurrent layer(nn_recurrent_parameters parameters) {
    parameters.hidden = kHidden;
    parameters.input_size = kInputs;
    parameters.stack_count = 1;
    nn_recurrent made(parameters);
    for (u32 direction = 0; direction < 2; ++direction) {
      made.input_side[direction].weights_f32 = {input_weights.data(), input_weights.size()};
      made.input_side[direction].bias = {bias.data(), bias.size()};
      made.hidden_side[direction].weights_f32 = {hidden_weights.data(), hidden_weights.size()};
    }
    return made;
  }

  struct State {
    std::array<float, kHidden> h{}, c{};
  };
  void step(State& state, const float* input, float forget_bias = 0) const {
    const State old = state;
    for (u32 k = 0; k < kHidden; ++k) {
      const auto gate = [&](u32 number) {
        const u32 row = number * kHidden + k;
        float x = 0, h = 0;
        for (u32 i = 0; i < kInputs; ++i) x += input[i] * input_weights[row * kInputs + i];
        for (u32 i = 0; i < kHidden; ++i) h += old.h[i] * hidden_weights[row * kHidden + i];
        return x + bias[row] + h;
      };
      const auto sigmoid = [](float x) { return 1 / (1 + std::exp(-x)); };
      state.c[k] = sigmoid(gate(1) + forget_bias) * old.c[k] + sigmoid(gate(0)) * std::tanh(gate(3));
      state.h[k] = std::tanh(state.c[k]) * sigmoid(gate(2));
    }
  }

  const std::vector<float> input_weights = arithmetic_sequence(4 * kHidden * kInputs, -0.9f, 0.07f),
                           hidden_weights = arithmetic_sequence(4 * kHidden * kHidden, 0.8f, -0.04f),
                           bias = arithmetic_sequence(4 * kHidden, -0.2f, 0.05f);
  Tensor sequence{{1, 1, kInputs, 1, kSteps}, arithmetic_sequence(kInputs* kSteps, -1, 0.45f)};
};
}  // namespace

TEST_F(Recurrent, OutputsOnlyTheFinalStepUnlessAllAreRequested) {
  for (const bool all_steps : {true, false}) {
    nn_recurrent lstm = layer({.forget_bias_on = true, .all_steps = all_steps});
    Tensor h({1, 1, kHidden, 1, 1}, {0.1f, 0.2f, 0.3f}), c({1, 1, kHidden, 1, 1}, {-0.5f, 0.5f, 0});
    Tensor out({1, 1, kHidden, 1, kSteps}), last_h({1, 1, kHidden, 1, 1}), last_c({1, 1, kHidden, 1, 1});
    run(lstm, {&out, &last_h, &last_c}, {&sequence, &h, &c});
    State state{{0.1f, 0.2f, 0.3f}, {-0.5f, 0.5f, 0}};
    for (u32 t = 0; t < kSteps; ++t) {
      step(state, &sequence.values[t * kInputs], 1);
      if (!all_steps && t != kSteps - 1) continue;
      for (u32 k = 0; k < kHidden; ++k)
        EXPECT_FLOAT_EQ(out.values[(all_steps ? t : 0) * kHidden + k], state.h[k]);
    }
    for (u32 k = 0; k < kHidden; ++k) {
      EXPECT_FLOAT_EQ(last_h.values[k], state.h[k]);
      EXPECT_FLOAT_EQ(last_c.values[k], state.c[k]);
    }
  }
}

TEST_F(Recurrent, BackwardPassStartsWithAZeroState) {
  nn_recurrent lstm = layer({.all_steps = true, .bidirectional = true});
  Tensor out({1, 1, 2 * kHidden, 1, kSteps});
  run(lstm, {&out}, {&sequence});
  State forward, backward;
  for (u32 i = 0; i < kSteps; ++i) {
    const u32 t = kSteps - 1 - i;
    step(forward, &sequence.values[i * kInputs]);
    step(backward, &sequence.values[t * kInputs]);
    for (u32 k = 0; k < kHidden; ++k) {
      EXPECT_FLOAT_EQ(out.values[i * 2 * kHidden + k], forward.h[k]);
      EXPECT_FLOAT_EQ(out.values[(t * 2 + 1) * kHidden + k], backward.h[k]);
    }
  }
}

TEST_F(Recurrent, StopsTheImageIfNotSetUp) {
  Tensor out({1, 1, kHidden, 1, kSteps}), h({1, 1, kHidden, 1, 1});
  nn_recurrent untouched;
  EXPECT_DEATH(run(untouched, {&out}, {&sequence}), "");
  nn_recurrent other_cell = layer({.cell_type = 1});
  EXPECT_DEATH(run(other_cell, {&out, &h}, {&sequence, &h}), "");
  nn_recurrent halting = layer({.halt_flag = true});
  EXPECT_DEATH(run(halting, {&out}, {&sequence}), "");
}
