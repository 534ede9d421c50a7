#include "hub/motion/compass/sphere_fit.h"

#include "hub/motion/maths/covariance.h"
#include "hub/motion/maths/eigen.h"

namespace {
constexpr u32 kParameterCount = 4;

Sphere with_fit_error(const CalibrationPoints& points, Sphere sphere) {
  sphere.squared_errors = 0;
  for (u32 i = 0; i < points.count(); ++i) {
    const float error = vec3Norm(points.at(i) - sphere.centre) - sphere.radius;
    sphere.squared_errors += error * error;
  }
  return sphere;
}

// Fits the sphere a |d|^2 + b d + e = 0 to the points, where d is a point's distance vector from their mean. The
// coefficients a, b and e are the least-squares solution; the sphere's centre and radius follow from them.
Sphere fit_algebraically(const CalibrationPoints& points) {
  constexpr u32 n = 5;
  const Vector3 mean = points.mean();
  float scatter[n * n]{};
  for (u32 i = 0; i < points.count(); ++i) {
    const Vector3 d = points.at(i) - mean;
    const float v[n] = {dot(d, d), d.x, d.y, d.z, 1};
    for (u32 row = 0; row < n; ++row)
      for (u32 column = row; column < n; ++column) scatter[row + n * column] += v[row] * v[column];
  }
  const EigenDecomposition<n> found = decompose_symmetric_matrix<n>(scatter);
  u32 least = 0;
  for (u32 i = 1; i < n; ++i)
    if (found.values[i] < found.values[least]) least = i;
  const auto& [a, b, c, d, e] = found.vectors[least];
  const Vector3 shift = 1 / (2 * a) * Vector3{b, c, d};
  const float radius = std::sqrt(dot(shift, shift) - e / a);
  const Sphere one = with_fit_error(points, {mean - shift, radius}),
               other = with_fit_error(points, {mean + shift, radius});
  return other.squared_errors < one.squared_errors ? other : one;
}

// Improves the sphere by one Gauss-Newton step. Returns false if the step cannot be computed.
bool refine_sphere(const CalibrationPoints& points, Sphere& sphere) {
  float normal[kParameterCount * kParameterCount]{}, step[kParameterCount]{};
  for (u32 i = 0; i < points.count(); ++i) {
    const Vector3 from_centre = points.at(i) - sphere.centre;
    const float distance = vec3Norm(from_centre), error = distance - sphere.radius;
    if (distance == 0) return false;
    const Vector3 direction = from_centre / distance;
    const float v[kParameterCount] = {direction.x, direction.y, direction.z, 1};
    for (u32 row = 0; row < kParameterCount; ++row) {
      step[row] += v[row] * error;
      for (u32 column = 0; column < kParameterCount; ++column)
        normal[row + kParameterCount * column] += v[row] * v[column];
    }
  }
  QVRUDCovariance<kParameterCount> factors;
  if (!udFactorize<kParameterCount>(normal, factors) || !udSolve4(factors, step)) return false;
  sphere =
      with_fit_error(points, {sphere.centre + Vector3{step[0], step[1], step[2]}, sphere.radius + step[3]});
  return true;
}
}  // namespace

Sphere fit_sphere(const CalibrationPoints& points) {
  constexpr u32 kMaxSteps = 99;
  constexpr float kSufficientImprovement = 0.01f;  // relative; the refinement ends with it
  Sphere best = fit_algebraically(points);
  for (u32 i = 0; i < kMaxSteps; ++i) {
    Sphere next = best;
    if (!refine_sphere(points, next) || !(next.squared_errors < best.squared_errors)) break;
    const float gained = best.squared_errors - next.squared_errors;
    best = next;
    if (gained >= kSufficientImprovement * next.squared_errors) break;
  }
  return best;
}
