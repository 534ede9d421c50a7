#include "sense/network/pooling.h"

#include <gtest/gtest.h>

#include <cmath>

#include "sense/network/native/tensor.h"

TEST(Pooling, SupportsAllKindsOfWindows) {
  using P = nn_pooling_parameters;
  const nn_padding none{.pad_mode = nn_padding::none};
  const struct {
    const char* name;
    P parameters;
    nn_extents in, out;
    std::vector<float> values, expected;
  } kCases[] = {
      {"averages side by side",
       {.kernel_w = 4, .kernel_h = 1, .stride_w = 4, .padding = none},
       {8, 1, 1, 1, 1},
       {2, 1, 1, 1, 1},
       arithmetic_sequence(8),
       {1.5f, 5.5f}},
      {"the far edge goes only as far as the near pad",
       {.kernel_w = 3, .kernel_h = 2, .stride_w = 2, .stride_h = 2},
       {6, 5, 1, 1, 1},
       {3, 3, 1, 1, 1},
       arithmetic_sequence(30),
       {4, 6, 7.5f, 16, 18, 19.5f, 25, 27, 28.5f}},
      {"largest, also below zero",
       {.pool_type = P::maximum, .kernel_w = 2, .kernel_h = 1, .stride_w = 2, .padding = none},
       {4, 1, 1, 2, 1},
       {2, 1, 1, 2, 1},
       {-3, -2, 5, 4, 1, 9, 7, 8},
       {-2, 5, 9, 8}},
      {"a window in the padding",
       {.pool_type = P::maximum, .kernel_w = 1, .kernel_h = 1, .padding = {.pad_mode = 0, .pad_w_begin = 1}},
       {1, 1, 1, 1, 1},
       {2, 1, 1, 1, 1},
       {-3},
       {0, -3}},
      {"lengths",
       {.pool_type = P::l2, .kernel_w = 2, .kernel_h = 1, .stride_w = 2, .padding = none},
       {4, 1, 1, 1, 1},
       {2, 1, 1, 1, 1},
       {3, 4, 0, 0},
       {5, std::sqrt(0.0001f)}},
      {"some channels",
       {.kernel_w = 1,
        .kernel_h = 1,
        .padding = none,
        .in_channel_offset = 1,
        .out_channel_offset = 2,
        .channel_count = 2},
       {1, 1, 4, 1, 1},
       {1, 1, 5, 1, 1},
       arithmetic_sequence(4),
       {-77, -77, 1, 2, -77}},
      {"no known kind",
       {.pool_type = static_cast<P::Type>(3), .kernel_w = 1, .kernel_h = 1},
       {1, 1, 1, 1, 1},
       {1, 1, 1, 1, 1},
       {1},
       {-77}},
  };
  for (const auto& c : kCases) {
    nn_pooling layer(c.parameters);
    Tensor in(c.in, c.values), out(c.out);
    run(layer, {&out}, {&in});
    EXPECT_EQ(out.result(), c.expected) << c.name;
  }
}
