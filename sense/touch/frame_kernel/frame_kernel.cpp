#include "sense/touch/frame_kernel/frame_kernel.h"

#include <algorithm>

namespace {
constexpr s32 kRowCount = kCleanGlassRowCount, kColumnCount = kCleanGlassColumnCount;
using PaddedPlane = float[kRowCount + 2][8];

void pad_plane(const FramePlane& plane, PaddedPlane& padded) {
  for (s32 row = 0; row < kRowCount; ++row) std::copy_n(plane[row], kColumnCount, &padded[row + 1][1]);
}

void convolve(const FramePlane& plane, const float (&weights)[9], FramePlane& result) {
  PaddedPlane padded = {};
  pad_plane(plane, padded);
  for (s32 row = 0; row < kRowCount; ++row)
    for (s32 column = 0; column < kColumnCount; ++column) {
      float sum = 0;
      for (s32 i = 0; i < 9; ++i) sum += weights[i] * padded[row + i / 3][column + i % 3];
      result[row][column] = sum;
    }
}

template <typename Value>
void fill_plane(FramePlane& plane, Value value) {
  for (s32 row = 0; row < kRowCount; ++row)
    for (s32 column = 0; column < kColumnCount; ++column) plane[row][column] = value(row, column);
}

// Filters each channel separately, then mixes all channels.
void layer(const FramePlane (&input)[4], const float (&weights)[4][9], const float (&mixing)[4][4],
           const float (&biases)[4], FramePlane* output) {
  FramePlane channels[4];
  for (u32 i = 0; i < 4; ++i) convolve(input[i], weights[i], channels[i]);
  for (u32 i = 0; i < 4; ++i)
    fill_plane(output[i], [&](s32 row, s32 column) {
      float sum = biases[i];
      for (u32 j = 0; j < 4; ++j) sum += mixing[i][j] * channels[j][row][column];
      return std::max(sum, 0.0f);
    });
}
}  // namespace

void cyclid_kernel_0_entry(const FramePlane& input, const FrameDenoisingWeights& weights,
                           FramePlane& output) {
  static FramePlane expanded[4], last[8];  // the second half of `last` is calculated from the first
  FramePlane plane;
  convolve(input, weights.first, plane);
  for (u32 i = 0; i < 4; ++i)
    fill_plane(expanded[i], [&](s32 row, s32 column) {
      return std::max(weights.biases[i] + weights.scales[i] * plane[row][column], 0.0f);
    });
  static FramePlane second[4];
  layer(expanded, weights.second, weights.mixing2, weights.biases2, second);
  layer(second, weights.third, weights.mixing3, weights.biases3, last);
  std::copy_n(&second[0][0][0], sizeof second / sizeof(float), &last[4][0][0]);
  FramePlane noise;
  fill_plane(noise, [&](s32, s32) { return weights.bias4; });
  for (u32 i = 0; i < 8; ++i) {
    convolve(last[i], weights.fourth[i], plane);
    fill_plane(noise, [&](s32 row, s32 column) {
      return noise[row][column] + weights.mixing4[i] * plane[row][column];
    });
  }
  fill_plane(output, [&](s32 row, s32 column) { return input[row][column] - noise[row][column]; });
}

float frame_gain(const s16 (&nodes)[kCleanGlassNodeCount]) {
  constexpr s16 kFaintest = 30;
  constexpr float kDefault = 500, kMaxGain = 5;
  const s16 largest = *std::ranges::max_element(nodes);
  if (largest < kFaintest) return 0;
  return largest > kDefault ? 1 : std::min(kDefault / largest, kMaxGain);
}

void to_plane(const s16 (&nodes)[kCleanGlassNodeCount], float gain, FramePlane& plane) {
  for (s32 i = 0; i < static_cast<s32>(kCleanGlassNodeCount); ++i)
    plane[kRowCount - 1 - i / kColumnCount][i % kColumnCount] = gain * nodes[i] / kCountsPerNetworkUnit;
}

void denoise_frame(const FrameDenoisingWeights& weights, s16 (&nodes)[kCleanGlassNodeCount]) {
  const float gain = frame_gain(nodes);
  if (gain == 0) return;
  static FramePlane input, output;
  to_plane(nodes, gain, input);
  cyclid_kernel_0_entry(input, weights, output);
  for (s32 i = 0; i < static_cast<s32>(kCleanGlassNodeCount); ++i) {
    const float value =
        output[kRowCount - 1 - i / kColumnCount][i % kColumnCount] / gain * kCountsPerNetworkUnit;
    nodes[i] = static_cast<s16>(std::clamp(value, -32768.0f, 32767.0f));
  }
}
