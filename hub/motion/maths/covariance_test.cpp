#include "hub/motion/maths/covariance.h"

#include <gtest/gtest.h>

namespace {
constexpr u32 n = 4;
using Matrix = std::array<std::array<double, n>, n>;

// A textbook Kalman filter in double precision, for comparison.
Matrix transposed(const Matrix& m) {
  Matrix result;
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j) result[i][j] = m[j][i];
  return result;
}
Matrix operator*(const Matrix& a, const Matrix& b) {
  Matrix result{};
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j)
      for (u32 k = 0; k < n; ++k) result[i][j] += a[i][k] * b[k][j];
  return result;
}
std::array<double, n> measure(Matrix& p, const UDMeasurement<n>& m) {
  std::array<double, n> ph{}, gain;
  double s = m.variance;
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j) ph[i] += p[i][j] * m.h[j];
  for (u32 i = 0; i < n; ++i) s += m.h[i] * ph[i];
  for (u32 i = 0; i < n; ++i) gain[i] = ph[i] / s * m.innovation;
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j) p[i][j] -= ph[i] * ph[j] / s;
  return gain;
}

Matrix product(const QVRUDCovariance<n>& c) {
  Matrix u{}, d{};
  for (u32 i = 0; i < n; ++i) {
    d[i][i] = c.diagonal[i];
    u[i][i] = 1;
    for (u32 j = i + 1; j < n; ++j) u[i][j] = c.u(i, j);
  }
  return u * d * transposed(u);
}
void expect_equal(const QVRUDCovariance<n>& found, const Matrix& expected) {
  const Matrix p = product(found);
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j) EXPECT_NEAR(p[i][j], expected[i][j], 2e-6) << i << ", " << j;
}
template <u32 size>
void flatten(const Matrix& from, float (&to)[size]) {
  for (u32 i = 0; i < n; ++i)
    for (u32 j = 0; j < n; ++j) to[i + n * j] = static_cast<float>(from[i][j]);
}

constexpr Matrix kStart = {
    {{2, 0.5, 0, 0.25}, {0.5, 1, 0.125, 0}, {0, 0.125, 0.5, 0.0625}, {0.25, 0, 0.0625, 1}}};

TEST(Covariance, MatchesATextbookKalmanFilter) {
  const Matrix transition = {{{1, 0.1, 0.005, 0}, {0, 1, 0.1, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
  const float noise[n] = {0.01f, 0.02f, 0.03f, 0.001f};
  const UDMeasurement<n> measurements[] = {{{1, 0, 0, 0}, 0.1f, 0.5f}, {{0, 0, 1, 1}, 0.05f, -0.25f}};
  float matrix[n * n], flat_transition[n * n];
  flatten(kStart, matrix);
  flatten(transition, flat_transition);

  Matrix p = kStart;
  QVRUDCovariance<n> c;
  ASSERT_TRUE(udFactorize(matrix, c));
  expect_equal(c, p);
  for (int round = 0; round < 20; ++round) {
    ASSERT_TRUE(udTimeUpdate<n>(c, flat_transition, noise));
    p = transition * p * transposed(transition);
    for (u32 i = 0; i < n; ++i) p[i][i] += noise[i];

    std::array<double, n> expected{};
    for (const auto& m : measurements) {
      const auto gain = measure(p, m);
      for (u32 i = 0; i < n; ++i) expected[i] += gain[i];
    }
    const auto correction = ud_update(c, measurements, 2);
    for (u32 i = 0; i < n; ++i) EXPECT_NEAR(correction[i], expected[i], 1e-5) << i;
    expect_equal(c, p);
  }
}

TEST(Covariance, SolvesLinearEquationsWithItsMatrix) {
  float matrix[n * n], b[n] = {1, 2, 3, 4};
  flatten(kStart, matrix);
  QVRUDCovariance<n> c;
  ASSERT_TRUE(udFactorize(matrix, c));
  ASSERT_TRUE(udSolve4(c, b));
  for (u32 i = 0; i < n; ++i) {
    double sum = 0;
    for (u32 j = 0; j < n; ++j) sum += kStart[i][j] * b[j];
    EXPECT_NEAR(sum, i + 1, 1e-5);
  }
  c.diagonal[2] = 0;
  EXPECT_FALSE(udSolve4(c, b));
}

TEST(Covariance, RejectsInvalidMatrices) {
  QVRUDCovariance<3> c;
  const struct {
    const char* why;
    float matrix[9];
  } cases[] = {{"asymmetric", {1, 0, 0, 1e-6f, 1, 0, 0, 0, 1}},
               {"no last variance", {1, 0, 0, 0, 1, 0, 0, 0, 0}},
               {"more correlation than variance", {1, 2, 0, 2, 1, 0, 0, 0, 1}}};
  for (const auto& [why, matrix] : cases) EXPECT_FALSE(udFactorize(matrix, c)) << why;

  QVRUDCovariance<3> nothing;
  EXPECT_EQ(udVectorUpdate(nothing, QVRMatrix3::identity(), {}, {1, 1, 1}), Vector3());
}
}  // namespace
