#include "display/colour/transfer_curve.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
constexpr float kTable[] = {0, 1, 2, 3};

double at(const CurveParams& params, double x) { return make_transfer_curve({&params, kTable})(x); }

TEST(TransferCurve, ComputesTheOutputOfEachCurveType) {
  const struct {
    const char* name;
    CurveParams params;
    double x, expected;
  } cases[] = {
      {"power", {.type = 1, .g = 2}, 0.5, 0.25},
      {"power with offset, below", {.type = 2, .g = 2, .a = 2, .b = -1}, 0.4, 0},
      {"power with offset, above", {.type = 3, .g = 2, .a = 2, .b = -1, .c = 0.3f}, 0.75, 0.25},
      {"its floor", {.type = 3, .g = 2, .a = 2, .b = -1, .c = 0.25f}, 0.4, 0.25},
      {"line and power, below", {.type = 5, .g = 2, .a = 1, .c = 3, .d = 0.5f, .e = 1, .f = 2}, 0.25, 2.75},
      {"line and power, above", {.type = 5, .g = 2, .a = 1, .c = 3, .d = 0.5f, .e = 1, .f = 2}, 0.5, 1.25},
      {"without offsets", {.type = 4, .g = 2, .a = 1, .c = 3, .d = 0.5f, .e = 1, .f = 2}, 0.25, 0.75},
      {"table", {.type = 8, .entries = 4}, 0.375, 1.5},
      {"table at its end", {.type = 8, .entries = 4}, 1, 2},
      {"table below its start", {.type = 8, .entries = 4}, -0.1, -0.4},
  };
  for (const auto& [name, params, x, expected] : cases) {
    SCOPED_TRACE(name);
    EXPECT_NEAR(at(params, x), expected, 1e-6);
  }
  // Also tests the inverse function, except where it is ambiguous or not defined.
  for (const u32 i : {0, 2, 5, 7}) {
    SCOPED_TRACE(cases[i].name);
    EXPECT_NEAR(invert_curve({&cases[i].params, kTable}, cases[i].expected), cases[i].x, 1e-6);
  }
  for (const CurveParams& bad :
       {CurveParams{.type = 0}, CurveParams{.type = 9}, CurveParams{.type = 8, .entries = 1}})
    EXPECT_FALSE(make_transfer_curve({&bad, kTable}));
}

TEST(TransferCurve, ContrastClipsTheDarkestAndBrightestValues) {
  const TransferCurve curve = add_contrast([](double x) { return x; }, 0.2f);
  for (const auto& [x, y] : {std::pair(0.05, 0.0), {0.5, 0.5}, {0.95, 1.0}, {0.3, 0.25}})
    EXPECT_NEAR(curve(x), y, 1e-7);
}

TEST(TransferCurve, HasNoJumpWhereItsDarkPartMeetsTheGammaCurve) {
  for (const TransferCurve& curve :
       {srgb_with_linear_toe(8), add_linear_toe([](double x) { return x; }, 8)}) {
    EXPECT_NEAR(curve(0.125 - 1e-9), curve(0.125), 1e-6);
    EXPECT_NEAR(curve(0.5), std::pow(0.5, 1 / 2.2), 1e-6);
    EXPECT_EQ(curve(0), 0);
  }
}
}  // namespace
