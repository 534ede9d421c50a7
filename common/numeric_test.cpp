#include "common/numeric.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(Numeric, CascadeAppliesTheSameGainAfterEachFilter) {
  const float coefficients[] = {1, 0, 0, 0, 0, 1, 0.5f, 0.25f, -0.5f, 0.25f};
  float state[4] = {};
  biquad_cascade cascade{0, 2, coefficients, state};
  const float impulse[] = {1, 0, 0, 0};
  float output[4];
  biquad_cascade_run(&cascade, impulse, output, 4, 2);
  EXPECT_EQ(std::vector<float>(output, output + 4), (std::vector<float>{4, 4, 2, 0}));
  biquad_cascade_reset(&cascade);
  EXPECT_EQ(state[2], 0);
}

TEST(Numeric, ConvertsToFixedPoint) {
  constexpr struct {
    s32 bits;
    float value;
    s32 rounded;
    u32 cut;
  } kCases[] = {
      {15, 1, 32768, 32768},
      {15, -1, -32768, 0},
      {0, 0.5f, 1, 0},
      {0, -0.5f, 0, 0},
      {16, 40000, 2147483647, 2621440000},
      {16, -40000, -2147483647 - 1, 0},
      {0, NAN, 0, 0},
      {24, 300, 2147483647, 4294967295},
  };
  for (const auto& [bits, value, rounded, cut] : kCases) {
    EXPECT_EQ(float_to_q_sat(bits, value), rounded) << value;
    EXPECT_EQ(float_to_uq_sat(bits, value), cut) << value;
  }
}

TEST(Numeric, FindsMedians) {
  float odd[] = {3, 1, 2}, even[] = {4, 1, 3, 2};
  EXPECT_EQ(median_f32(odd, 3), 2);
  EXPECT_EQ(odd[2], 3);
  EXPECT_EQ(median_f32(even, 4), 2.5f);
  EXPECT_TRUE(std::isnan(median_f32(even, 0)));
}
