#include "display/colour/fixed_point.h"

#include <gtest/gtest.h>

#include <random>

namespace {
constexpr FixedPointFormat k8_24{8, 24}, k16_16{16, 16}, k32_32{32, 32};

TEST(FixedPoint, MultipliesAndDivides) {
  constexpr s64 kMinusOne = -kOne32;
  const struct {
    s64 a, b, product, quotient;
  } cases[] = {
      {0x1'8000'0000, 0x8000'0000, 0xC000'0000, 0x3'0000'0000},
      {kMinusOne, 0x8000'0000, -0x8000'0000ll, -0x2'0000'0000ll},
      {kOne32, 0x3'0000'0000, 0x3'0000'0000, 0x5555'5555},
      {kOne32, 0x1'8000'0000, 0x1'8000'0000, 0xAAAA'AAAA},
      {kMinusOne, 0x1'8000'0000, -0x1'8000'0000ll, -0xAAAA'AAAAll},
      {1, 0x8000'0000, 0, 2},
      {-1, 0x8000'0000, 0, -2},
      {5, 0x2'0000'0000, 10, 2},
      {77, 0, 0, 0},
  };
  for (const auto& [a, b, product, quotient] : cases) {
    EXPECT_EQ(fixed_mul_32_32(a, b), product) << a << " * " << b;
    EXPECT_EQ(fixed_div_32_32(a, b), quotient) << a << " / " << b;
  }
}

TEST(FixedPoint, DivisionAgreesWith128BitArithmetic) {
  std::mt19937_64 random{1};
  for (int i = 0; i < 10'000; ++i) {
    const s64 a = static_cast<s64>(random()) >> random() % 60,
              b = static_cast<s64>(random() | 1) >> random() % 31;
    if (static_cast<u32>(b) == 0) continue;
    const __int128 wide = (static_cast<__int128>(a) << 32) / b;
    EXPECT_EQ(fixed_div_32_32(a, b), static_cast<s64>(wide)) << a << " / " << b;
  }
}

TEST(FixedPoint, RoundsToTheNearestValue) {
  const struct {
    FixedPointFormat to;
    u64 value;
    FixedPointFormat from;
    u64 expected;
  } cases[] = {
      {k16_16, 0x0100'0000, k8_24, 0x1'0000},
      {k16_16, 0xFF00'0000, k8_24, 0xFFFF'0000},
      {k8_24, 0x80, k32_32, 1},
      {k8_24, 0x7F, k32_32, 0},
      {k32_32, 0xFF80'0000, k8_24, 0xFFFF'FFFF'8000'0000},
      {k8_24, u64{200} << 32, k32_32, 0xC800'0000},
  };
  for (const auto& [to, value, from, expected] : cases)
    EXPECT_EQ(convert_fixed_point(to, value, from), expected) << std::hex << value;
}

TEST(FixedPoint, InvertsMatrices) {
  constexpr FixedPointMatrix kIdentity{kOne32, 0, 0, 0, kOne32, 0, 0, 0, kOne32};
  const FixedPointMatrix matrix{2 * kOne32, kOne32, 0, 0, kOne32 / 2, -kOne32, kOne32, 0, 3 * kOne32};
  FixedPointMatrix inverse = matrix, back;
  ASSERT_TRUE(matrix_invert(inverse, inverse));  // the result may replace the input
  ASSERT_TRUE(matrix_invert(back, inverse));
  for (u32 i = 0; i < 9; ++i) EXPECT_NEAR(static_cast<double>(back[i] - matrix[i]), 0, 64) << i;
  EXPECT_TRUE(matrix_invert(back, kIdentity));
  EXPECT_EQ(back, kIdentity);
  EXPECT_FALSE(matrix_invert(back, {kOne32, 0, 0, 0, 0, 0, 0, 0, kOne32}));
}
}  // namespace
