#include "hub/motion/maths/quaternion.h"

#include <limits>

QVRQuaternion quatNormalize(QVRQuaternion q) {
  const float norm = std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w);
  if (std::fabs(norm - 1) < std::numeric_limits<float>::epsilon()) return q;
  if (norm == 0) return quatIdentity();
  return {q.x / norm, q.y / norm, q.z / norm, q.w / norm};
}

QVRQuaternion quatCompose(QVRQuaternion a, QVRQuaternion b) {
  return quatNormalize(
      {a.w * b.x + a.z * b.y - a.y * b.z + a.x * b.w, a.w * b.y - a.z * b.x + a.x * b.z + a.y * b.w,
       a.w * b.z + a.y * b.x - a.x * b.y + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z});
}

QVRQuaternion quatConjugate(QVRQuaternion q) { return quatNormalize({-q.x, -q.y, -q.z, q.w}); }

QVRQuaternion quatFromRotationVector(Vector3 rotation) {
  const float half = vec3Norm(rotation) / 2;
  const float s = half > 0 ? std::sin(half) / half * 0.5f : 0.5f;
  return quatNormalize({s * rotation.x, s * rotation.y, s * rotation.z, std::cos(half)});
}

QVRMatrix3 quatToMatrix(QVRQuaternion q, float sign) {
  const auto [x, y, z, w] = q;
  const float a = 2 * w * x * sign, b = 2 * w * y * sign, c = 2 * w * z * sign;
  return {{2 * w * w + 2 * x * x - 1, 2 * x * y - c, 2 * x * z + b,  //
           2 * x * y + c, 2 * w * w + 2 * y * y - 1, 2 * y * z - a,  //
           2 * x * z - b, 2 * y * z + a, 2 * w * w + 2 * z * z - 1}};
}

Vector3 quatRotate(QVRQuaternion q, Vector3 v) { return quatToMatrix(q, -1) * v; }

Vector3 quatDownAxis(QVRQuaternion q) {
  return vec3Normalize(
      {2 * (q.w * q.y - q.x * q.z), -2 * (q.y * q.z + q.x * q.w), 2 * (q.x * q.x + q.y * q.y) - 1});
}

Vector3 quatFirstAxis(QVRQuaternion q) {
  return vec3Normalize(
      {2 * (q.w * q.w + q.x * q.x) - 1, 2 * (q.x * q.y - q.w * q.z), 2 * (q.w * q.y + q.x * q.z)});
}
