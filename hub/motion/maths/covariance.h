// Covariances of small Kalman filters, kept as P = U D U', where U is 1 on the diagonal and 0 below: so they stay positive
// in single precision. What cannot be is told to the motion log and left out.
#pragma once
#include <array>

#include "hub/motion/maths/vector.h"

template <u32 n>
struct QVRUDCovariance {
  float diagonal[n]{};
  float upper[n * (n - 1) / 2]{};  // column by column

  constexpr float& u(u32 row, u32 column) { return upper[row + column * (column - 1) / 2]; }
  constexpr float u(u32 row, u32 column) const { return upper[row + column * (column - 1) / 2]; }
};

// Matrices are column by column. There are instances for n = 3, 4 and 5.

// Of a symmetric matrix. False if it is none, or not positive.
template <u32 n>
bool udFactorize(const float (&matrix)[n * n], QVRUDCovariance<n>& out);

// `b` becomes the x of P x = b.
template <u32 n>
bool ud_solve(const QVRUDCovariance<n>& covariance, float (&b)[n]);
inline bool udSolve4(const QVRUDCovariance<4>& covariance, float (&b)[4]) { return ud_solve(covariance, b); }

// P becomes F P F' + q.
template <u32 n>
bool udTimeUpdate(QVRUDCovariance<n>& covariance, const float (&transition)[n * n], const float (&noise)[n]);
inline bool udTimeUpdate(QVRUDCovariance<3>& covariance, const QVRMatrix3& transition, Vector3 noise) {
  return udTimeUpdate<3>(covariance, transition.at, {noise.x, noise.y, noise.z});
}

// A measurement is a sum of the states, weighted by `h`, with a variance; the innovation is what was measured less what
// the state had promised.
template <u32 n>
struct UDMeasurement {
  std::array<float, n> h;
  float variance, innovation;
};
// What the state is to be corrected by; nothing if one of the measurements cannot be. All innovations are from before
// the first correction.
template <u32 n>
std::array<float, n> ud_update(QVRUDCovariance<n>& covariance, const UDMeasurement<n>* measurements,
                               u32 count);
Vector3 udVectorUpdate(QVRUDCovariance<3>& covariance, const QVRMatrix3& h, Vector3 variance,
                       Vector3 innovation);
