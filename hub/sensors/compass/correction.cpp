#include "hub/sensors/compass/correction.h"

MagneticField operator*(const FieldMatrix& matrix, const MagneticField& field) {
  MagneticField result{};
  for (u32 i = 0; i < 3; ++i)
    for (u32 j = 0; j < 3; ++j) result[i] += matrix[i][j] * field[j];
  return result;
}

// Returns the inverse matrix: the adjugate matrix divided by the determinant.
FieldMatrix inverse(const FieldMatrix& matrix) {
  const auto cofactor = [&](u32 row, u32 column) {
    const u32 r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
    return matrix[r1][c1] * matrix[r2][c2] - matrix[r1][c2] * matrix[r2][c1];
  };
  float determinant = 0;
  for (u32 column = 0; column < 3; ++column) determinant += matrix[0][column] * cofactor(0, column);
  FieldMatrix result;
  for (u32 i = 0; i < 3; ++i)
    for (u32 j = 0; j < 3; ++j) result[i][j] = cofactor(j, i) / determinant;
  return result;
}
