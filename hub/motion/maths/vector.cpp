#include "hub/motion/maths/vector.h"

namespace {
template <typename Operation>
QVRMatrix3 compute_matrix_by_element(Operation operation) {
  QVRMatrix3 result;
  for (u32 i = 0; i < 9; ++i) result.at[i] = operation(i);
  return result;
}
}  // namespace

QVRMatrix3 mat3Add(const QVRMatrix3& a, const QVRMatrix3& b) {
  return compute_matrix_by_element([&](u32 i) { return a.at[i] + b.at[i]; });
}
QVRMatrix3 mat3Sub(const QVRMatrix3& a, const QVRMatrix3& b) {
  return compute_matrix_by_element([&](u32 i) { return a.at[i] - b.at[i]; });
}
QVRMatrix3 mat3Scale(const QVRMatrix3& m, float s) {
  return compute_matrix_by_element([&](u32 i) { return s * m.at[i]; });
}
QVRMatrix3 mat3Mul(const QVRMatrix3& a, const QVRMatrix3& b) {
  return compute_matrix_by_element([&](u32 i) {
    const u32 row = i % 3, column = i / 3;
    return a(row, 0) * b(0, column) + a(row, 1) * b(1, column) + a(row, 2) * b(2, column);
  });
}

QVRMatrix3 rotationMatrixFromVector(Vector3 rotation) {
  const float angle = vec3Norm(rotation);
  if (angle == 0) return QVRMatrix3::identity();
  const QVRMatrix3 skew = mat3Skew(rotation);
  return QVRMatrix3::identity() + std::sin(angle) / angle * skew +
         (1 - std::cos(angle)) / (angle * angle) * (skew * skew);
}

float angleWrap360(float degrees) {
  float wrapped = std::fmod(degrees, 360.f);
  if (wrapped < 0) wrapped += 360;
  return wrapped == 360 ? 0 : wrapped;  // adding 360 to a tiny negative angle gives 360 after rounding
}
