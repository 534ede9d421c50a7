#include "tools/make_activity_model/gaussians.h"

#include <cmath>
#include <numbers>

namespace {
Covariance class_covariance(const std::vector<Example>& examples, u32 of_class) {
  // Minimum relative variance, since simulated movements are more regular than real ones.
  constexpr double kFloor = 0.0025;
  const auto& mean = GaussianClasses::kMeans[of_class];
  Covariance spread{};
  double count = 0;
  for (const Example& example : examples) {
    if (example.code != GaussianClasses::kActivityCodes[of_class]) continue;
    ++count;
    for (u32 i = 0; i < kFeatureCount; ++i)
      for (u32 j = 0; j < kFeatureCount; ++j)
        spread[i][j] += (example.features.gaussian_features[i] - mean[i]) *
                        (example.features.gaussian_features[j] - mean[j]);
  }
  for (u32 i = 0; i < kFeatureCount; ++i) {
    for (double& value : spread[i]) value /= count;
    spread[i][i] += kFloor * mean[i] * mean[i];
  }
  return spread;
}

// Inverts a positive definite matrix by Gauss-Jordan elimination.
Covariance inverted(Covariance m, double& determinant) {
  Covariance inverse{};
  for (u32 i = 0; i < kFeatureCount; ++i) inverse[i][i] = 1;
  determinant = 1;
  for (u32 pivot = 0; pivot < kFeatureCount; ++pivot) {
    const double value = m[pivot][pivot];
    determinant *= value;
    for (u32 j = 0; j < kFeatureCount; ++j) {
      m[pivot][j] /= value;
      inverse[pivot][j] /= value;
    }
    for (u32 row = 0; row < kFeatureCount; ++row) {
      const double factor = m[row][pivot];
      if (row == pivot) continue;
      for (u32 j = 0; j < kFeatureCount; ++j) {
        m[row][j] -= factor * m[pivot][j];
        inverse[row][j] -= factor * inverse[pivot][j];
      }
    }
  }
  return inverse;
}
}  // namespace

// The firmware contains fixed normalising constants for the classes. Such a constant depends on the determinant of the
// class's covariance matrix, so the inverse matrix is scaled until its determinant matches the constant.
Covariance inverse_covariance(const std::vector<Example>& examples, u32 of_class) {
  double found;
  Covariance inverse = inverted(class_covariance(examples, of_class), found);
  const double density =
      GaussianClasses::kNormalisers[of_class] * std::pow(2 * std::numbers::pi, kFeatureCount / 2.0);
  const double scale = std::pow(found * density * density, 1.0 / kFeatureCount);
  for (auto& row : inverse)
    for (double& value : row) value *= scale;
  return inverse;
}
