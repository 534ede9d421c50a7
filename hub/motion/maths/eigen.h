// Eigenvalues and eigenvectors of small symmetric matrices, computed by Jacobi rotations.
#pragma once
#include "hub/motion/maths/vector.h"

template <u32 n>
struct EigenDecomposition {
  float values[n];
  float vectors[n][n];  // unit vectors, in the order of `values`
};
// Returns the eigenvalues in no particular order. The matrix is stored column by column. There are instances for n = 3
// and 5.
template <u32 n>
EigenDecomposition<n> decompose_symmetric_matrix(const float (&matrix)[n * n]);

struct EigenDecomposition3 {
  float values[3];
  Vector3 vectors[3];
};
EigenDecomposition3 eigenSym3(const QVRMatrix3& m);        // absolute eigenvalues, the largest first
EigenDecomposition3 eigenSym3Signed(const QVRMatrix3& m);  // eigenvalues with their signs, the largest first
