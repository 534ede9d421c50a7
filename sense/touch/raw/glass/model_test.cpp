#include "sense/touch/raw/glass/model.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
constexpr u32 kNodes = kMaxNodes;

// A glass whose values remain constant while nothing touches it. The first half of the model's state contains these
// values.
struct ModelTest : testing::Test {
  ModelTest() {
    for (u32 i = 0; i < kNodes; ++i) {
      matrices.h[i * kNodes + i] = 1;
      matrices.k[i * kNodes + i] = 0.5f;
      matrices.b[i * TouchModelMatrices::kStateSize + i] = 0.5f;
      parameters.drift[i] = 0.5f;
      parameters.response[0][i] = 1.5f;
      parameters.extended_response[0][i] = 0.5f;
      parameters.reference_gains[i] = parameters.position_gains[i] = 4096;
    }
    model.tulvo_model_reset(8, 6);
  }
  TouchModel::Activity separate_touches(const std::array<float, kNodes>& touch,
                                        const std::array<float, kNodes>& press) {
    NodeImage reference, signal;
    for (u32 i = 0; i < kNodes; ++i) {
      reference[i] = touch[i];
      signal[i] = touch[i] * 0.5f + press[i];
    }
    return model.separate_touches({time += 16, 16, has_all_nodes}, signal, reference, position, force,
                                  statistics);
  }

  TouchParameters parameters = {};
  TouchModelMatrices matrices = {};
  TouchModel model{parameters, matrices};
  std::array<s16, kNodes> position, force;
  SaturatingCounter statistics[25] = {};
  bool has_all_nodes = false;
  u32 time = 1000;
};

TEST_F(ModelTest, ReturnsTouchesUnchanged) {
  std::array<float, kNodes> touch{};
  touch[3 * 6 + 2] = 900;
  separate_touches(touch, {});
  EXPECT_NEAR(position[3 * 6 + 2], 900, 1);
  EXPECT_EQ(position[3 * 6 + 3], 0);
  EXPECT_EQ(position[2 * 6 + 3], 0) << "rows and columns keep their places";
}

TEST_F(ModelTest, MeasuresAndRemovesPressureAtUntouchedNodes) {
  std::array<float, kNodes> press{};
  for (const u32 node : {2 * 6 + 2, 3 * 6 + 2, 3 * 6 + 3, 0}) press[node] = 400;
  const auto activity = separate_touches({}, press);
  EXPECT_EQ(activity.now, 3 * 256 / 42) << "the corner does not count";
  EXPECT_EQ(activity.level, activity.now);
  EXPECT_NEAR(force[3 * 6 + 2], 0, 1);
  time += 400;
  EXPECT_EQ(separate_touches({}, {}).level, activity.now) << "the largest of a while";
  time += 900;
  EXPECT_EQ(separate_touches({}, {}).level, 0);

  has_all_nodes = true;
  model.tulvo_model_reset(8, 6);
  EXPECT_EQ(separate_touches({}, press).now, 4 * 256 / 42);
  press.fill(400);
  const auto highest = separate_touches({}, press);
  EXPECT_EQ(highest.now, 255);
  EXPECT_EQ(highest.level, 255) << "a hand on the whole glass is no rest";
}

TEST_F(ModelTest, AcceptsAnyInput) {
  std::array<float, kNodes> touch;
  for (u32 i = 0; i < 300; ++i) {
    for (u32 node = 0; node < kNodes; ++node)
      touch[node] = static_cast<float>((i * 7919 + node * 104729) % 65536) - 32768;
    if (i == 200) parameters.drift[5] = 0;
    separate_touches(touch, touch);
  }
}

// The outermost nodes show how strongly the glass is pressed.
TEST_F(ModelTest, MeasuresHowLongPressureLastsInMilliseconds) {
  constexpr float kGain = 0.9f;
  constexpr u32 kFramesUntilKnown = 2;
  std::array<float, kNodes> touch{}, press{};
  for (const u32 corner : {0, 5}) {
    touch[corner] = 100;
    press[corner] = (1.5f + kGain * 0.5f - 0.5f) * touch[corner];
  }
  for (u32 i = 0; i < kFramesUntilKnown + 10; ++i) separate_touches(touch, press);
  EXPECT_FLOAT_EQ(model.press.gain, kGain);
  EXPECT_EQ(model.press.time_above, 10 * 16u);
}

// The model is reset when the touch controller restarts, for example.
TEST_F(ModelTest, ForgetsAllPreviousFramesWhenItIsReset) {
  const auto run = [&] {
    std::vector<float> results;
    for (u32 i = 0; i < 100; ++i) {
      NodeImage signal, reference;
      for (u32 node = 0; node < kNodes; ++node) {
        reference[node] = static_cast<float>((i * 7919 + node * 104729) % 119);
        signal[node] = 2 * reference[node] + static_cast<float>((i * 104729 + node * 7919) % 499);
      }
      const auto activity = model.separate_touches({time += 16, 16, has_all_nodes}, signal, reference,
                                                   position, force, statistics);
      model.store_residuals(signal, reference, position, force);
      results.insert(results.end(), {static_cast<float>(activity.level), model.press.gain});
      results.insert(results.end(), position.begin(), position.end());
      results.insert(results.end(), force.begin(), force.end());
    }
    return results;
  };
  const std::vector<float> first = run();
  model.tulvo_model_reset(8, 6);
  EXPECT_TRUE(run() == first);
}
}  // namespace
