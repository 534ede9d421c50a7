#include "display/ambient_light/crosstalk.h"

#include <gtest/gtest.h>

namespace {
TEST(CrosstalkModel, AddsTheWeightedLightOfThePicturesParts) {
  const CrosstalkModel crosstalk{4, {1, 2, 3, 0.5f}};
  EXPECT_FLOAT_EQ(crosstalk.estimate_crosstalk(std::array<u32, 4>{10, 30, 30, 70}, 1), 70.0f / 4095);
  EXPECT_FLOAT_EQ(crosstalk.estimate_crosstalk(std::array<u32, 4>{10, 30, 30, 70}, 2), 140.0f / 4095);
  EXPECT_EQ(crosstalk.estimate_crosstalk(std::array<u32, 4>{10, 5, 30, 70}, 1), 0);
}
}  // namespace
