// The primaries of colour spaces, and the conversion matrices that follow from them.
#pragma once
#include <array>

#include "common/types.h"

using Matrix3 = std::array<double, 9>;  // elements row by row

struct ChromaticityPoint {
  double x, y;
};
struct Gamut {
  ChromaticityPoint white, red, green, blue;
};
constexpr ChromaticityPoint kD65{0.3127, 0.3290};
constexpr Gamut kRec709{kD65, {0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}};
constexpr Gamut kDisplayP3{kD65, {0.68, 0.32}, {0.265, 0.69}, {0.15, 0.06}};
constexpr Gamut kRec2020{kD65, {0.708, 0.292}, {0.170, 0.797}, {0.131, 0.046}};

constexpr Matrix3 product(const Matrix3& a, const Matrix3& b) {  // returns the matrix that applies `b` first
  Matrix3 result{};
  for (u32 row = 0; row < 3; ++row)
    for (u32 column = 0; column < 3; ++column)
      for (u32 i = 0; i < 3; ++i) result[3 * row + column] += a[3 * row + i] * b[3 * i + column];
  return result;
}

constexpr double determinant(const Matrix3& m) {
  return m[0] * (m[4] * m[8] - m[5] * m[7]) - m[1] * (m[3] * m[8] - m[5] * m[6]) +
         m[2] * (m[3] * m[7] - m[4] * m[6]);
}

constexpr Matrix3 inverse(const Matrix3& m) {  // `m` must have an inverse
  const double d = determinant(m);
  return {(m[4] * m[8] - m[5] * m[7]) / d, (m[2] * m[7] - m[1] * m[8]) / d, (m[1] * m[5] - m[2] * m[4]) / d,
          (m[5] * m[6] - m[3] * m[8]) / d, (m[0] * m[8] - m[2] * m[6]) / d, (m[2] * m[3] - m[0] * m[5]) / d,
          (m[3] * m[7] - m[4] * m[6]) / d, (m[1] * m[6] - m[0] * m[7]) / d, (m[0] * m[4] - m[1] * m[3]) / d};
}

// Returns the matrix from linear light to XYZ (SMPTE RP 177). The primaries are scaled so that their sum is white.
constexpr Matrix3 rgb_to_xyz_matrix(const Gamut& gamut) {
  const auto& [white, red, green, blue] = gamut;
  const Matrix3 primaries{red.x,
                          green.x,
                          blue.x,  //
                          red.y,
                          green.y,
                          blue.y,  //
                          1 - red.x - red.y,
                          1 - green.x - green.y,
                          1 - blue.x - blue.y};
  const Matrix3 back = inverse(primaries);
  const double x = white.x / white.y, z = (1 - white.x - white.y) / white.y;
  Matrix3 scaled = primaries;
  for (u32 i = 0; i < 3; ++i) {
    const double strength = back[3 * i] * x + back[3 * i + 1] + back[3 * i + 2] * z;
    for (u32 row = 0; row < 3; ++row) scaled[3 * row + i] *= strength;
  }
  return scaled;
}
