// Four floats at once, and numbers of half the size in which the network's weights are kept.
#pragma once
#include <array>

#include "common/types.h"
#ifdef __ARM_NEON
#include <arm_neon.h>

using half = __fp16;
#else
using half = _Float16;
#endif

using Floats = float __attribute__((vector_size(16)));

inline Floats load_floats(const float* from) {
#ifdef __ARM_NEON
  return vld1q_f32(from);
#else
  return Floats{from[0], from[1], from[2], from[3]};
#endif
}
inline Floats load_floats(const half* from) {
#ifdef __ARM_NEON
  return vcvt_f32_f16(vld1_f16(from));
#else
  return Floats{float(from[0]), float(from[1]), float(from[2]), float(from[3])};
#endif
}

inline std::array<Floats, 4> transposed(const std::array<Floats, 4>& rows) {
  using Order = int __attribute__((vector_size(16)));
  constexpr Order kLow{0, 4, 1, 5}, kHigh{2, 6, 3, 7};
  const Floats even_low = __builtin_shuffle(rows[0], rows[2], kLow),
               even_high = __builtin_shuffle(rows[0], rows[2], kHigh);
  const Floats odd_low = __builtin_shuffle(rows[1], rows[3], kLow),
               odd_high = __builtin_shuffle(rows[1], rows[3], kHigh);
  return {__builtin_shuffle(even_low, odd_low, kLow), __builtin_shuffle(even_low, odd_low, kHigh),
          __builtin_shuffle(even_high, odd_high, kLow), __builtin_shuffle(even_high, odd_high, kHigh)};
}
