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

using Float4 = float __attribute__((vector_size(16)));

inline Float4 load_float4(const float* from) {
#ifdef __ARM_NEON
  return vld1q_f32(from);
#else
  return Float4{from[0], from[1], from[2], from[3]};
#endif
}
inline Float4 load_float4(const half* from) {
#ifdef __ARM_NEON
  return vcvt_f32_f16(vld1_f16(from));
#else
  return Float4{float(from[0]), float(from[1]), float(from[2]), float(from[3])};
#endif
}

inline std::array<Float4, 4> transposed(const std::array<Float4, 4>& rows) {
  const auto low = [](Float4 a, Float4 b) { return __builtin_shufflevector(a, b, 0, 4, 1, 5); };
  const auto high = [](Float4 a, Float4 b) { return __builtin_shufflevector(a, b, 2, 6, 3, 7); };
  const Float4 even_low = low(rows[0], rows[2]), even_high = high(rows[0], rows[2]);
  const Float4 odd_low = low(rows[1], rows[3]), odd_high = high(rows[1], rows[3]);
  return {low(even_low, odd_low), high(even_low, odd_low), low(even_high, odd_high),
          high(even_high, odd_high)};
}
