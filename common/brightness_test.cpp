#include "common/brightness.h"

#include <gtest/gtest.h>

namespace {
TEST(BrightnessCurve, InterpolatesBetweenItsPoints) {
  constexpr BrightnessCurve kOne{{5}, {7}, 1}, kSteep{{10, 10}, {1, 2}, 2}, kRising{{10, 20}, {5, 10}, 2};
  const struct {
    const BrightnessCurve& curve;
    float lux, nits;
  } cases[] = {{kDefaultCurve, 0, 2},    {kDefaultCurve, 15, 9.25f},
               {kDefaultCurve, 530, 85}, {kDefaultCurve, 50000, 500},
               {kOne, 100, 7},           {kSteep, 10, 0},
               {kSteep, 11, 2},          {kRising, 5, 2.5f},
               {kRising, -50, 0}};
  for (const auto& [curve, lux, nits] : cases) EXPECT_FLOAT_EQ(curve.nits_at(lux), nits) << lux;
  EXPECT_EQ(BrightnessCurve{}.nits_at(3), 0);
}

TEST(BrightnessLevel, RisesLogarithmicallyFromDarkestToBrightest) {
  for (const auto& [nits, level] : {std::pair{0.0f, 0.0f}, {2, 0}, {44.721f, 0.5f}, {1000, 1}, {5000, 1}})
    EXPECT_NEAR(brightness_level(nits), level, 1e-5);
}
}  // namespace
