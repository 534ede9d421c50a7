// Vectors of four floats, and the half-precision numbers in which the network's weights are stored.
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
  const auto low = [](Floats a, Floats b) { return __builtin_shufflevector(a, b, 0, 4, 1, 5); };
  const auto high = [](Floats a, Floats b) { return __builtin_shufflevector(a, b, 2, 6, 3, 7); };
  const Floats even_low = low(rows[0], rows[2]), even_high = high(rows[0], rows[2]);
  const Floats odd_low = low(rows[1], rows[3]), odd_high = high(rows[1], rows[3]);
  return {low(even_low, odd_low), high(even_low, odd_low), low(even_high, odd_high),
          high(even_high, odd_high)};
}
