#include "display/colour/fixed_point.h"

#include "display/library/log.h"

namespace {
constexpr u64 magnitude(s64 value) { return value < 0 ? -static_cast<u64>(value) : static_cast<u64>(value); }
constexpr s64 apply_sign(u64 value, bool is_negative) {
  return static_cast<s64>(is_negative ? -value : value);
}
constexpr bool has_no_fraction(s64 value) { return static_cast<u32>(value) == 0; }
}  // namespace

s64 fixed_mul_32_32(s64 a, s64 b) {
  if (has_no_fraction(b)) return static_cast<s64>(static_cast<u64>(a) * static_cast<u64>(b >> 32));
  const auto product = static_cast<unsigned __int128>(magnitude(a)) * magnitude(b);
  return apply_sign(static_cast<u64>(product >> 32), (a < 0) != (b < 0));
}

s64 fixed_div_32_32(s64 a, s64 b) {
  if (has_no_fraction(b)) return b ? apply_sign(magnitude(a) / magnitude(b >> 32), (a < 0) != (b < 0)) : 0;
  // Calculates one bit at a time, because the processor can't divide larger numbers. `rest` is the remainder,
  // `quotient` the result so far.
  const u64 divisor = magnitude(b);
  u64 rest = magnitude(a) % divisor, quotient = magnitude(a) / divisor;
  for (int i = 0; i < 32; ++i) {
    const bool carries = rest >> 63;
    rest <<= 1;
    const bool fits = carries || rest >= divisor;
    if (fits) rest -= divisor;
    quotient = quotient << 1 | fits;
  }
  return apply_sign(quotient, (a < 0) != (b < 0));
}

u64 convert_fixed_point(FixedPointFormat to, u64 value, FixedPointFormat from) {
  const u32 unused = from.bits() < 64 ? 64 - from.bits() : 0;
  s64 converted = static_cast<s64>(value << unused);
  const int shift = static_cast<int>(unused) + from.fraction - to.fraction;
  if (shift > 0)
    converted = ((converted >> (shift - 1)) + 1) >> 1;
  else
    converted = static_cast<s64>(static_cast<u64>(converted) << -shift);
  return to.bits() < 64 ? static_cast<u64>(converted) & ((u64{1} << to.bits()) - 1)
                        : static_cast<u64>(converted);
}

bool matrix_invert(FixedPointMatrix& out, const FixedPointMatrix& in) {
  FixedPointMatrix cofactors;
  for (u32 row = 0; row < 3; ++row)
    for (u32 column = 0; column < 3; ++column) {
      // A cofactor is the determinant of the other two rows and columns. In cyclic order, its sign is already right.
      const auto at = [&](u32 down, u32 right) { return in[(row + down) % 3 * 3 + (column + right) % 3]; };
      cofactors[row * 3 + column] = fixed_mul_32_32(at(1, 1), at(2, 2)) - fixed_mul_32_32(at(1, 2), at(2, 1));
    }
  s64 determinant = 0;
  for (u32 i = 0; i < 3; ++i) determinant += fixed_mul_32_32(cofactors[i], in[i]);
  if (!determinant) {
    log_error("%s/%s: Singular matrix\n", "src/DriverCommonFunctions", __func__);
    return false;
  }
  const s64 factor = fixed_div_32_32(kOne32, determinant);
  for (u32 row = 0; row < 3; ++row)
    for (u32 column = 0; column < 3; ++column)
      out[column * 3 + row] = fixed_mul_32_32(cofactors[row * 3 + column], factor);
  return true;
}
