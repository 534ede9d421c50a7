// Vectors with three integer axes, and the calibration that is applied to them.
#pragma once
#include <array>

#include "common/types.h"

using Axes = std::array<s32, 3>;
using Matrix3 = std::array<Axes, 3>;  // a matrix, stored row by row

constexpr Matrix3 diagonal(s32 value) { return {{{value, 0, 0}, {0, value, 0}, {0, 0, value}}}; }

// Multiplies a matrix with a vector. Each product is shifted right by 16 bits before it is added.
constexpr Axes multiply_q16(const Matrix3& matrix, const Axes& vector) {
  Axes result{};
  for (u32 i = 0; i < 3; ++i) {
    u32 sum = 0;
    for (u32 j = 0; j < 3; ++j) sum += static_cast<u32>(s64{matrix[i][j]} * vector[j] >> 16);
    result[i] = static_cast<s32>(sum);
  }
  return result;
}
constexpr Matrix3 transpose(const Matrix3& matrix) {
  Matrix3 result{};
  for (u32 i = 0; i < 3; ++i)
    for (u32 j = 0; j < 3; ++j) result[j][i] = matrix[i][j];
  return result;
}

// Computes matrix * (values - offsets) with wrap-around arithmetic.
struct Transform3 {
  Matrix3 matrix;
  Axes offsets{};
  bool is_on = true;
};
constexpr Transform3 HMX_transform3_init(s32 scale) { return {.matrix = diagonal(scale)}; }

constexpr Axes HMX_transform3_apply(const Transform3& transform, const Axes& values) {
  if (!transform.is_on) return values;
  const auto moved = [&](u32 i) {
    return static_cast<u32>(values[i]) - static_cast<u32>(transform.offsets[i]);
  };
  const u32 x = moved(0), y = moved(1), z = moved(2);
  const auto along = [&](const Axes& row) {
    return static_cast<s32>(static_cast<u32>(row[0]) * x + static_cast<u32>(row[1]) * y +
                            static_cast<u32>(row[2]) * z);
  };
  const auto& [first, second, third] = transform.matrix;
  return {along(first), along(second), along(third)};
}
