#include "sense/touch/frame_kernel/frame_kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <span>
#include <vector>

namespace {
// A simple reference implementation that calculates each node separately.
float at(const std::vector<float>& plane, s32 row, s32 column) {
  return row < 0 || row >= kCleanRows || column < 0 || column >= kCleanColumns
             ? 0
             : plane[static_cast<std::size_t>(row * kCleanColumns + column)];
}
std::vector<float> convolve(const std::vector<float>& plane, const float* weights) {
  std::vector<float> result;
  for (s32 row = 0; row < kCleanRows; ++row)
    for (s32 column = 0; column < kCleanColumns; ++column) {
      float sum = 0;
      for (s32 i = 0; i < 3; ++i)
        for (s32 j = 0; j < 3; ++j) sum += weights[3 * i + j] * at(plane, row + i - 1, column + j - 1);
      result.push_back(sum);
    }
  return result;
}

TEST(FrameKernelTest, MatchesASimpleReference) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> any(-0.5, 0.5);
  FrameKernelWeights weights;
  for (float& weight : std::span(reinterpret_cast<float*>(&weights), sizeof weights / sizeof(float)))
    weight = any(random);
  FramePlane input, output;
  std::vector<float> x;
  for (auto& row : input)
    for (float& value : row) x.push_back(value = any(random));
  cyclid_kernel_0_entry(input, weights, output);

  const std::vector<float> first = convolve(x, weights.first);
  std::vector<std::vector<float>> h1(4), h2(4), h3(4);
  const auto mix = [](const auto& planes, const auto& kernels, const auto& mixing, const auto& biases,
                      auto& result) {
    std::vector<std::vector<float>> channels;
    for (u32 i = 0; i < 4; ++i) channels.push_back(convolve(planes[i], kernels[i]));
    for (u32 i = 0; i < 4; ++i)
      for (u32 node = 0; node < kCleanNodes; ++node) {
        float sum = biases[i];
        for (u32 j = 0; j < 4; ++j) sum += mixing[i][j] * channels[j][node];
        result[i].push_back(std::max(sum, 0.0f));
      }
  };
  for (u32 i = 0; i < 4; ++i)
    for (const float value : first)
      h1[i].push_back(std::max(weights.biases[i] + weights.scales[i] * value, 0.0f));
  mix(h1, weights.second, weights.mixing2, weights.biases2, h2);
  mix(h2, weights.third, weights.mixing3, weights.biases3, h3);
  std::vector<float> noise(kCleanNodes, weights.bias4);
  for (u32 i = 0; i < 8; ++i) {
    const auto plane = convolve(i < 4 ? h3[i] : h2[i - 4], weights.fourth[i]);
    for (u32 node = 0; node < kCleanNodes; ++node) noise[node] += weights.mixing4[i] * plane[node];
  }
  for (u32 node = 0; node < kCleanNodes; ++node)
    EXPECT_NEAR(output[node / kCleanColumns][node % kCleanColumns], x[node] - noise[node], 1e-5);
}

TEST(FrameKernelTest, NeutralWeightsLeaveTheFrameUnchanged) {
  FramePlane input = {}, output;
  input[0][0] = 0.5f;
  cyclid_kernel_0_entry(input, kFrameKernelWeights[0], output);
  EXPECT_EQ(output[0][0], 0.5f);
  EXPECT_EQ(output[6][5], 0);
}
}  // namespace
