#include "display/colour/transfer_functions.h"

#include <gtest/gtest.h>

#include <cmath>

#include "display/colour/exponent_table.h"

namespace {
TEST(TransferFunctions, FollowTheStandards) {
  const struct {
    const char* name;
    double (*function)(double);
    double x, expected;
  } cases[] = {
      {"the line of sRGB", srgb_decode, 0.04045, 0.04045 / 12.92},
      {"sRGB", srgb_decode, 0.5, 0.21404114},
      {"into sRGB", srgb_encode, 0.21404114, 0.5},
      {"the dark end into sRGB", srgb_encode, 0.001, 0.01292},
      {"PQ: 100 nits", pq_eotf, 0.508078, 0.01},
      {"into PQ: 1,000 nits", pq_inverse_eotf, 0.1, 0.751827},
      {"PQ: nothing", pq_eotf, 0, 0},
  };
  for (const auto& [name, function, x, expected] : cases) {
    SCOPED_TRACE(name);
    EXPECT_NEAR(function(x), expected, 2e-4 * expected);
    EXPECT_EQ(function(-x), -function(x));
  }
  EXPECT_EQ(pq_eotf(1.5), pq_eotf(1));
}

TEST(TransferFunctions, CalculatePowersFromATable) {
  constexpr ExponentTable kTable(2.4);
  static_assert(kTable.steps[6].limit == 0.992188 && kTable.steps[11].limit == 0.999756);
  EXPECT_EQ(table_pow(kTable, 1), 1);
  EXPECT_EQ(table_pow(kTable, 0), 0);
  EXPECT_EQ(table_pow(kTable, 4), 1 / table_pow(kTable, 0.25));
  for (double x = 0.001; x < 3; x *= 1.07) EXPECT_NEAR(table_pow(kTable, x) / std::pow(x, 2.4), 1, 1e-4) << x;
}
}  // namespace
