#include "sense/touch/frame_kernel/frame_kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <span>
#include <vector>

#include "soc/sense/touch_glass.h"

namespace {
// A simple reference implementation that calculates each node separately.
float at(const std::vector<float>& plane, s32 row, s32 column) {
  return row < 0 || row >= kCleanGlassRowCount || column < 0 || column >= kCleanGlassColumnCount
             ? 0
             : plane[static_cast<std::size_t>(row * kCleanGlassColumnCount + column)];
}
std::vector<float> convolve(const std::vector<float>& plane, const float* weights) {
  std::vector<float> result;
  for (s32 row = 0; row < kCleanGlassRowCount; ++row)
    for (s32 column = 0; column < kCleanGlassColumnCount; ++column) {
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
  FrameDenoisingWeights weights;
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
      for (u32 node = 0; node < kCleanGlassNodeCount; ++node) {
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
  std::vector<float> noise(kCleanGlassNodeCount, weights.bias4);
  for (u32 i = 0; i < 8; ++i) {
    const auto plane = convolve(i < 4 ? h3[i] : h2[i - 4], weights.fourth[i]);
    for (u32 node = 0; node < kCleanGlassNodeCount; ++node) noise[node] += weights.mixing4[i] * plane[node];
  }
  for (u32 node = 0; node < kCleanGlassNodeCount; ++node)
    EXPECT_NEAR(output[node / kCleanGlassColumnCount][node % kCleanGlassColumnCount], x[node] - noise[node],
                1e-5);
}

TEST(FrameKernelTest, WeightsOfZeroLeaveTheFrameUnchanged) {
  FramePlane input = {}, output;
  input[0][0] = 0.5f;
  cyclid_kernel_0_entry(input, FrameDenoisingWeights{}, output);
  EXPECT_EQ(output[0][0], 0.5f);
  EXPECT_EQ(output[6][5], 0);
}

// Returns the root mean square of the noise that remains, in relation to the original noise.
double remaining_noise(double pitch, const std::vector<soc::Finger>& fingers) {
  soc::TouchGlass quiet{
      .rows = kCleanGlassRowCount, .columns = kCleanGlassColumnCount, .pitch = pitch, .noise = 0.01};
  soc::TouchGlass noisy{.rows = kCleanGlassRowCount,
                        .columns = kCleanGlassColumnCount,
                        .pitch = pitch,
                        .interference = {.lines = 25}};
  const std::vector<s16> wanted = quiet.measure(fingers);
  double before = 0, after = 0;
  for (u32 frame = 0; frame < 500; ++frame) {
    s16 nodes[kCleanGlassNodeCount];
    std::ranges::copy(noisy.measure(fingers), nodes);
    for (u32 i = 0; i < kCleanGlassNodeCount; ++i) before += std::pow(nodes[i] - wanted[i], 2);
    denoise_frame(kFrameDenoisingWeights[pitch < 5], nodes);
    for (u32 i = 0; i < kCleanGlassNodeCount; ++i) after += std::pow(nodes[i] - wanted[i], 2);
  }
  return std::sqrt(after / before);
}

TEST(FrameKernelTest, TrainedWeightsRemoveNoiseOfRowsAndColumns) {
  for (const double pitch : {soc::TouchGlass::kPitch, 5.2}) {
    SCOPED_TRACE(pitch);
    EXPECT_LT(remaining_noise(pitch, {}), 0.6);
    EXPECT_LT(remaining_noise(pitch, {{10, 15}}), 0.7);
  }
}
}  // namespace
