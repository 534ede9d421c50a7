#include "display/colour/transfer_curve.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
TEST(TransferCurve, ContrastCutsOffTheEnds) {
  const TransferCurve curve = with_contrast([](double x) { return x; }, 0.2f);
  for (const auto& [x, y] : {std::pair(0.05, 0.0), {0.5, 0.5}, {0.95, 1.0}, {0.3, 0.25}})
    EXPECT_NEAR(curve(x), y, 1e-7);
}

TEST(TransferCurve, AToeMeetsTheGammaCurve) {
  const TransferCurve curve = srgb_with_toe(8);
  EXPECT_NEAR(curve(0.125 - 1e-9), curve(0.125), 1e-6);
  EXPECT_NEAR(curve(0.5), std::pow(0.5, 1 / 2.2), 1e-6);
  EXPECT_EQ(curve(0), 0);
}
}  // namespace
