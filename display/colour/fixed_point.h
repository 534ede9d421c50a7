// Fixed-point figures of the display's colours. A format is named by its bits before and behind the point: 32.32 is 1.0 as
// 0x1'0000'0000.
#pragma once
#include <array>

#include "common/types.h"

constexpr s64 kOne32 = s64{1} << 32;

// Of 32.32, rounded towards 0.
s64 fixed_mul_32_32(s64 a, s64 b);
s64 fixed_div_32_32(s64 a, s64 b);  // 0 if b is

struct FixedFormat {
  u16 integer, fraction;
  constexpr u32 bits() const { return u32{integer} + fraction; }
};

// To the nearest figure of the other format; one that does not fit is cut off. Figures are bit patterns as wide as their
// format.
u64 convert_fixed_point(FixedFormat to, u64 value, FixedFormat from);

using FixedMatrix = std::array<s64, 9>;                       // 32.32, row by row
bool matrix_invert(FixedMatrix& out, const FixedMatrix& in);  // false: it has no inverse
