#include "hub/sensors/compass/correction.h"

#include <gtest/gtest.h>

namespace {
TEST(FieldMatrix, MultipliedByItsInverseIsTheIdentity) {
  const FieldMatrix skewed{{{1, 0.01f, -0.0175f}, {0.006f, 1, 0.004f}, {-0.03f, 0.05f, 1}}};
  const MagneticField field{20, -7, 44}, back = inverse(skewed) * (skewed * field);
  for (u32 i = 0; i < 3; ++i) EXPECT_NEAR(back[i], field[i], 1e-4);
}

TEST(CompassCorrectionForElectricCurrent, DependsOnTheDirectionOfTheCurrent) {
  const struct {
    u8 mode;
    float input, x;
  } cases[] = {{0, 2, 10 + 2 * 5}, {1, 2, 10 + 2 * 5}, {1, -2, 10 - 2 * 3}, {1, 0, 10}, {2, 2, 10}};
  for (const auto& [mode, input, x] : cases) {
    MagneticField field{10, 0, 0};
    ElectricCurrentCorrection{.mode = mode, .negative = {3, 0, 0}, .positive = {5, 0, 0}, .input = input}
        .apply(field);
    EXPECT_FLOAT_EQ(field[0], x) << int{mode} << ' ' << input;
  }
}

TEST(CompassCorrectionForTheCharger, IsAppliedOnlyIfTheHostsDataHasVersionTwo) {
  for (const u8 version : {0, 1, 2, 3}) {
    MagneticField field{10, 0, 0};
    ChargerCorrection{.version = version, .coefficients = {2, 0, 0}, .input = 3}.apply(field);
    EXPECT_FLOAT_EQ(field[0], version == 2 ? 4 : 10);
  }
}
}  // namespace
