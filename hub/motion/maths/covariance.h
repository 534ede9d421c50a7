// Covariances of small Kalman filters, stored as P = U D U', where U is an upper triangular matrix with ones on its
// diagonal. This form keeps P positive definite in single precision. Invalid steps are skipped, which is recorded in
// the motion log.
#pragma once
#include <array>

#include "hub/motion/maths/vector.h"

template <u32 n>
struct QVRUDCovariance {
  float diagonal[n]{};
  float upper[n * (n - 1) / 2]{};  // stored column by column, without the diagonal

  constexpr float& u(u32 row, u32 column) { return upper[row + column * (column - 1) / 2]; }
  constexpr float u(u32 row, u32 column) const { return upper[row + column * (column - 1) / 2]; }
};

// In the following functions, matrices are stored column by column. There are instances for n = 3, 4 and 5.

// Factorizes a symmetric matrix. Returns false if the matrix is not symmetric or not positive definite.
template <u32 n>
bool udFactorize(const float (&matrix)[n * n], QVRUDCovariance<n>& out);

// Solves P x = b, and stores x in `b`.
template <u32 n>
bool ud_solve(const QVRUDCovariance<n>& covariance, float (&b)[n]);
inline bool udSolve4(const QVRUDCovariance<4>& covariance, float (&b)[4]) { return ud_solve(covariance, b); }

// Replaces the covariance P by F P F' + Q. F is `transition`, F' its transpose, and Q the diagonal matrix of `noise`.
template <u32 n>
bool udTimeUpdate(QVRUDCovariance<n>& covariance, const float (&transition)[n * n], const float (&noise)[n]);
inline bool udTimeUpdate(QVRUDCovariance<3>& covariance, const QVRMatrix3& transition, Vector3 noise) {
  return udTimeUpdate<3>(covariance, transition.at, {noise.x, noise.y, noise.z});
}

// A measurement is a sum of the states, weighted by `h`, and has a variance. The innovation is the difference between
// the measured value and the value that is predicted from the state.
template <u32 n>
struct UDMeasurement {
  std::array<float, n> h;
  float variance, innovation;
};
// Updates the covariance with measurements. Returns the correction of the state, or zero if a measurement is invalid.
// All innovations must be based on the state before the correction.
template <u32 n>
std::array<float, n> ud_update(QVRUDCovariance<n>& covariance, const UDMeasurement<n>* measurements,
                               u32 count);
Vector3 udVectorUpdate(QVRUDCovariance<3>& covariance, const QVRMatrix3& h, Vector3 variance,
                       Vector3 innovation);
