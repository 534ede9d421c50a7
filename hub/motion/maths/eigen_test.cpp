#include "hub/motion/maths/eigen.h"

#include <gtest/gtest.h>

namespace {
QVRMatrix3 built_of(const Vector3 (&vectors)[3], const float (&values)[3]) {
  QVRMatrix3 m;
  for (u32 i = 0; i < 3; ++i) m = m + values[i] * mat3Outer(vectors[i], vectors[i]);
  return m;
}

TEST(EigenDecomposition, FindsEigenvaluesAndEigenvectors) {
  const QVRMatrix3 frame = rotationMatrixFromVector({0.4f, -0.9f, 0.3f});
  const Vector3 axes[3] = {frame * Vector3{1, 0, 0}, frame * Vector3{0, 1, 0}, frame * Vector3{0, 0, 1}};
  const QVRMatrix3 m = built_of(axes, {1, -5, 3});
  const struct {
    EigenDecomposition3 found;
    u32 order[3];
    float values[3];
  } cases[] = {{eigenSym3(m), {1, 2, 0}, {5, 3, 1}}, {eigenSym3Signed(m), {2, 0, 1}, {3, 1, -5}}};
  for (const auto& [found, order, values] : cases)
    for (u32 i = 0; i < 3; ++i) {
      EXPECT_NEAR(found.values[i], values[i], 1e-5f);
      EXPECT_NEAR(std::fabs(dot(found.vectors[i], axes[order[i]])), 1, 1e-5f);
    }
}

TEST(EigenDecomposition, HandlesFiveDimensions) {
  float m[25];  // the matrix of a chain of springs
  for (u32 i = 0; i < 25; ++i) m[i] = i % 6 == 0 ? 2 : i % 5 + 1 == i / 5 || i % 5 == i / 5 + 1 ? -1 : 0;
  const EigenDecomposition<5> found = decompose_symmetric_matrix<5>(m);
  for (u32 k = 0; k < 5; ++k)
    for (u32 row = 0; row < 5; ++row) {
      float product = 0;
      for (u32 i = 0; i < 5; ++i) product += m[row + 5 * i] * found.vectors[k][i];
      EXPECT_NEAR(product, found.values[k] * found.vectors[k][row], 1e-5f);
    }
}
}  // namespace
