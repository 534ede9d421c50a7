// Eigenvalues and eigenvectors of small symmetric matrices, by Jacobi's rotations.
#pragma once
#include "hub/motion/maths/vector.h"

template <u32 n>
struct Eigen {
  float values[n];
  float vectors[n][n];  // one after the other, of length 1
};
// In no order. The matrix is column by column; there are instances for n = 3 and 5.
template <u32 n>
Eigen<n> eigen_sym(const float (&matrix)[n * n]);

struct Eigen3 {
  float values[3];
  Vector3 vectors[3];
};
Eigen3 eigenSym3(const QVRMatrix3& m);        // magnitudes of the values, the largest first
Eigen3 eigenSym3Signed(const QVRMatrix3& m);  // the largest first
