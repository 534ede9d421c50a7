#include "sense/network/convolution.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "sense/network/native/tensor.h"

namespace {
std::vector<float> wave(std::size_t count, float step) {
  std::vector<float> values(count);
  for (std::size_t i = 0; i < count; ++i) values[i] = std::sin(step * static_cast<float>(i));
  return values;
}

struct Case {
  u32 in_width, in_channels, out_width, out_channels, kernel, items;
  s16 stride, pad_mode;
  s32 pad;
  bool tanh, relu;
};
}  // namespace

TEST(Convolution, MatchesAPlainEvaluation) {
  constexpr Case kCases[] = {
      {34, 2, 32, 20, 3, 1, 1, nn_padding::none, 0, false, true},
      {10, 1, 10, 3, 4, 3, 1, nn_padding::same, 1, true, true},
      {10, 2, 10, 5, 4, 1, 1, nn_padding::same_lower, 2, true, false},
      {10, 3, 4, 2, 3, 2, 2, nn_padding::none, 0, false, false},
      {9, 14, 1, 12, 9, 1, 1, nn_padding::none, 0, false, false},
      // A kernel with more values than the layer can sum up at once.
      {70, 2, 7, 1, 64, 1, 1, nn_padding::none, 0, false, false},
  };
  for (const Case& c : kCases) {
    for (const bool is_half : {false, true}) {
      const std::vector<float> bias = wave(c.out_channels, 2.1f);
      std::vector<float> weights = wave(c.out_channels * c.in_channels * c.kernel, 0.7f);
      std::vector<half> halves(weights.begin(), weights.end());
      if (is_half) weights.assign(halves.begin(), halves.end());
      nn_convolution layer({.relu = c.relu,
                            .tanh = c.tanh,
                            .kernel_w = c.kernel,
                            .kernel_h = 1,
                            .padding = {.pad_mode = c.pad_mode},
                            .stride_w = c.stride});
      layer.weights_f16 = {halves.data(), halves.size()};
      if (!is_half) layer.weights_f32 = {weights.data(), weights.size()};
      layer.bias = {bias.data(), bias.size()};
      Tensor in({c.in_width, 1, c.in_channels, c.items, 1}, wave(c.in_width * c.in_channels * c.items, 0.3f));
      Tensor out({c.out_width, 1, c.out_channels, c.items, 1});
      run(layer, {&out}, {&in});

      const float* result = out.blob.data;
      for (u32 item = 0; item < c.items; ++item)
        for (u32 o = 0; o < c.out_channels; ++o)
          for (u32 x = 0; x < c.out_width; ++x) {
            float sum = 0;
            for (u32 i = 0; i < c.in_channels; ++i)
              for (u32 k = 0; k < c.kernel; ++k) {
                const s32 at = static_cast<s32>(x * c.stride + k) - c.pad;
                if (at < 0 || at >= static_cast<s32>(c.in_width)) continue;
                sum += weights[(o * c.in_channels + i) * c.kernel + k] *
                       in.values[(item * c.in_channels + i) * c.in_width + static_cast<u32>(at)];
              }
            sum += bias[o];
            if (c.tanh) sum = std::tanh(sum);
            if (c.relu) sum = std::max(sum, 0.f);
            ASSERT_EQ(*result++, sum) << c.kernel << ' ' << is_half << ' ' << item << ' ' << o << ' ' << x;
          }
    }
  }
}

TEST(Convolution, WritesNothingForInputsWithHeightAboveOne) {
  const float weight = 1;
  nn_convolution layer({.kernel_w = 1, .kernel_h = 1});
  layer.weights_f32 = {&weight, 1};
  Tensor in({2, 2, 1, 1, 1}, {1, 2, 3, 4}), out({2, 2, 1, 1, 1}, {5, 6, 7, 8});
  run(layer, {&out}, {&in});
  EXPECT_EQ(out.result(), (std::vector<float>{5, 6, 7, 8}));
}
