// Fixed-point numbers for colours. Formats are named by the number of integer and fractional bits: in 32.32, 1.0 is
// 0x1'0000'0000.
#pragma once
#include <array>

#include "common/types.h"

constexpr s64 kOne32 = s64{1} << 32;

// Multiply and divide 32.32 numbers, rounded towards 0.
s64 fixed_mul_32_32(s64 a, s64 b);
s64 fixed_div_32_32(s64 a, s64 b);  // returns 0 if b is 0

struct FixedPointFormat {
  u16 integer, fraction;
  constexpr u32 bits() const { return u32{integer} + fraction; }
};

// Converts to another format, rounded to the nearest value. Bits that don't fit are cut off. Values are bit patterns of
// the format's width.
u64 convert_fixed_point(FixedPointFormat to, u64 value, FixedPointFormat from);

using FixedPointMatrix = std::array<s64, 9>;  // 32.32 numbers, row by row
bool matrix_invert(FixedPointMatrix& out,
                   const FixedPointMatrix& in);  // returns false if there is no inverse
