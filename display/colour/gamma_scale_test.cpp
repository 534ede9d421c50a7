#include "display/colour/gamma_scale.h"

#include <gtest/gtest.h>

#include <cmath>

#include "display/colour/curve_lut.h"

namespace {
constexpr LutKnot kEven[] = {{0, 0}, {4, 0x10'0000}};
constexpr LutLayout kLayout{
    .samples = 5, .knots = kEven, .full_scale = 10'000, .output_bits = 16, .table_register = 0x1000};

TEST(GammaScale, UsesSrgbForDarkSignalsAndGamma22ForBrightOnes) {
  const auto half = [](const GammaScaleState& state) {
    return sample_curve_to_lut(scaled_gamma(state), kLayout)[2];
  };
  EXPECT_NEAR(half({}), 7354, 1);  // sRGB
  // sRGB applies below 0.5, gamma 2.2 from there.
  EXPECT_NEAR(half({.factor = 0.5f}), std::pow(0.5, 1 / 2.2) * 10'000, 1);
  EXPECT_EQ(half({.numerator = 3, .denominator = 2, .is_scaled = true, .factor = 0.1f}),
            half({.factor = 2.0f / 3}));
  EXPECT_NEAR(build_degamma_table({}, false).light[128], 0.21586, 1e-4);
  EXPECT_EQ(build_degamma_table({}, true).light[51], 0.2);
}
}  // namespace
