#include "common/constant_maths.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {
TEST(ConstantMaths, AgreesWithTheStandardLibrary) {
  for (int i = -1000; i <= 1000; ++i) {
    const double angle = i * std::numbers::pi / 128;  // several turns, including multiples of a right angle
    EXPECT_DOUBLE_EQ(constant::sin(angle), std::sin(angle)) << i;
    EXPECT_DOUBLE_EQ(constant::cos(angle), std::cos(angle)) << i;
    EXPECT_DOUBLE_EQ(constant::tan(angle), std::tan(angle)) << i;
  }
  for (const double base : {0.0, 1e-9, 0.25, 0.999, 1.0, 1.5, 7.0, 1e10})
    for (const double exponent : {-20.0, -0.5, 0.01, 0.5, 1.0, 2.4, 20.0})
      if (base != 0 || exponent > 0)
        EXPECT_DOUBLE_EQ(constant::pow(base, exponent), std::pow(base, exponent)) << base << ' ' << exponent;
}
}  // namespace
