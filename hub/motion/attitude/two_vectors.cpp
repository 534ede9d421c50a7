#include "hub/motion/attitude/two_vectors.h"

#include "hub/motion/core/log.h"

namespace {
// Returns the quaternion of a rotation matrix from the reference frame to the device's frame. Computes the largest
// component first, for the best precision.
QVRQuaternion to_quaternion(const QVRMatrix3& a) {
  const float trace = a(0, 0) + a(1, 1) + a(2, 2);
  const auto root = [](float square) { return 0.5f / std::sqrt(square); };
  if (trace > 0) {
    const float s = root(trace + 1);
    return {s * (a(1, 2) - a(2, 1)), s * (a(2, 0) - a(0, 2)), s * (a(0, 1) - a(1, 0)), s * (trace + 1)};
  }
  if (a(0, 0) > a(1, 1) && a(0, 0) > a(2, 2)) {
    const float u = a(0, 0) - a(1, 1) - a(2, 2) + 1, s = root(u);
    return {s * u, s * (a(0, 1) + a(1, 0)), s * (a(0, 2) + a(2, 0)), s * (a(1, 2) - a(2, 1))};
  }
  if (a(1, 1) > a(2, 2)) {
    const float u = a(1, 1) - a(0, 0) - a(2, 2) + 1, s = root(u);
    return {s * (a(0, 1) + a(1, 0)), s * u, s * (a(1, 2) + a(2, 1)), s * (a(2, 0) - a(0, 2))};
  }
  const float u = a(2, 2) - a(0, 0) - a(1, 1) + 1, s = root(u);
  return {s * (a(2, 0) + a(0, 2)), s * (a(2, 1) + a(1, 2)), s * u, s * (a(0, 1) - a(1, 0))};
}

float norm_squared(const QVRMatrix3& m) {
  float sum = 0;
  for (const float element : m.at) sum += element * element;
  return sum;
}
QVRMatrix3 transpose(const QVRMatrix3& m) {
  return {{m(0, 0), m(0, 1), m(0, 2), m(1, 0), m(1, 1), m(1, 2), m(2, 0), m(2, 1), m(2, 2)}};
}
}  // namespace

bool find_attitude_from_two_vectors(const MeasuredVector& north, const MeasuredVector& gravity,
                                    TwoVectorAttitude& solution) {
  constexpr float kMinSine = 0.17364818f;  // sine of 10 degrees
  if (vec3Norm(north.body) == 0 || vec3Norm(gravity.body) == 0) return false;
  const Vector3 g = vec3Normalize(gravity.body), east = vec3Cross(vec3Normalize(north.body), g);
  const float sine = vec3Norm(east);
  if (sine < kMinSine) {
    QVR_LOG("n and g are too close %f", sine);
    return false;
  }
  const Vector3 c = 1 / sine * east;
  const Vector3 n_reference = vec3Normalize(north.reference);
  const Vector3 c_reference = vec3Normalize(vec3Cross(n_reference, gravity.reference));

  const Vector3 level_north = vec3Normalize(vec3Cross(g, c));
  const QVRMatrix3 m1 = mat3Outer(level_north, n_reference);
  const QVRMatrix3 m2 = mat3Outer(g, gravity.reference), m3 = mat3Outer(c, c_reference);
  const float weight = north.weight + gravity.weight;
  const QVRMatrix3 a = m3 +
                       north.weight / weight * (m1 - mat3Skew(level_north) * m3 * mat3Skew(n_reference)) +
                       gravity.weight / weight * (m2 - mat3Skew(g) * m3 * mat3Skew(gravity.reference));
  solution.attitude = quatNormalize(to_quaternion(a));

  const QVRMatrix3 b = north.weight * m1 + gravity.weight * m2;
  const float k = 0.5f * (weight * weight - norm_squared(b));
  if (k == 0) {
    QVR_LOG("tessel zero!");
    return false;
  }
  solution.covariance = 1 / weight * (QVRMatrix3::identity() + 1 / k * (b * transpose(b)));
  return true;
}
