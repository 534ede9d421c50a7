#include "hub/motion/maths/eigen.h"

#include <utility>

namespace {
constexpr int kMaxSweeps = 10;

template <u32 n>
class JacobiEigenSolver {
 public:
  explicit JacobiEigenSolver(const float (&matrix)[n * n]) {
    for (u32 row = 0; row < n; ++row) {
      for (u32 column = 0; column < n; ++column) m_[row][column] = matrix[row + n * column];
      result_.vectors[row][row] = 1;
      d_[row] = before_[row] = m_[row][row];
    }
  }

  EigenDecomposition<n> run() {
    for (int sweep = 1; sweep <= kMaxSweeps; ++sweep) {
      float sum = 0;
      for (u32 p = 0; p < n; ++p)
        for (u32 q = p + 1; q < n; ++q) sum += std::fabs(m_[p][q]);
      if (sum == 0) break;
      const float threshold = sweep <= 3 ? 0.2f * sum / (n * n) : 0;
      for (u32 p = 0; p < n; ++p)
        for (u32 q = p + 1; q < n; ++q) rotate_pair(p, q, threshold, sweep > 4);
      for (u32 i = 0; i < n; ++i) {
        before_[i] += change_[i];
        d_[i] = before_[i];
        change_[i] = 0;
      }
    }
    for (u32 i = 0; i < n; ++i) result_.values[i] = d_[i];
    return result_;
  }

 private:
  void rotate_pair(u32 p, u32 q, float threshold, bool may_set_to_zero) {
    float& element = m_[p][q];
    const float g = 100 * std::fabs(element);
    const auto hides = [&](float d) { return std::fabs(d + g) == std::fabs(d); };
    if (may_set_to_zero && hides(d_[p]) && hides(d_[q])) {
      element = 0;
      return;
    }
    if (!(std::fabs(element) > threshold)) return;

    const float h = d_[q] - d_[p];
    float t;
    if (std::fabs(h + g) == std::fabs(h)) {
      t = element / h;
    } else {
      const float theta = 0.5f * h / element;
      t = 1 / (std::fabs(theta) + std::sqrt(theta * theta + 1));
      if (theta < 0) t = -t;
    }
    const float moved = t * element;
    change_[p] -= moved;
    change_[q] += moved;
    d_[p] -= moved;
    d_[q] += moved;
    element = 0;
    rotate(p, q, t);
  }

  void rotate(u32 p, u32 q, float t) {
    const float c = 1 / std::sqrt(t * t + 1), s = t * c, tau = s / (1 + c);
    const auto turn = [&](float& x, float& y) {
      const float was = x;
      x -= s * (y + x * tau);
      y += s * (was - y * tau);
    };
    for (u32 j = 0; j < p; ++j) turn(m_[j][p], m_[j][q]);
    for (u32 j = p + 1; j < q; ++j) turn(m_[p][j], m_[j][q]);
    for (u32 j = q + 1; j < n; ++j) turn(m_[p][j], m_[q][j]);
    for (u32 j = 0; j < n; ++j) turn(result_.vectors[p][j], result_.vectors[q][j]);
  }

  EigenDecomposition<n> result_{};
  float m_[n][n];  // only the part above the diagonal is used
  float d_[n], before_[n], change_[n]{};
};

EigenDecomposition3 sort_eigenvectors(const EigenDecomposition<3>& eigen, bool by_magnitude) {
  EigenDecomposition3 result;
  for (u32 i = 0; i < 3; ++i) {
    const auto& vector = eigen.vectors[i];
    result.values[i] = by_magnitude ? std::fabs(eigen.values[i]) : eigen.values[i];
    result.vectors[i] = {vector[0], vector[1], vector[2]};
  }
  for (const auto& [a, b] : {std::pair{0, 1}, {0, 2}, {1, 2}}) {
    if (!(result.values[a] < result.values[b])) continue;
    std::swap(result.values[a], result.values[b]);
    std::swap(result.vectors[a], result.vectors[b]);
  }
  return result;
}
}  // namespace

template <u32 n>
EigenDecomposition<n> decompose_symmetric_matrix(const float (&matrix)[n * n]) {
  return JacobiEigenSolver<n>(matrix).run();
}
template EigenDecomposition<3> decompose_symmetric_matrix<3>(const float (&)[9]);
template EigenDecomposition<5> decompose_symmetric_matrix<5>(const float (&)[25]);

EigenDecomposition3 eigenSym3(const QVRMatrix3& m) {
  return sort_eigenvectors(decompose_symmetric_matrix<3>(m.at), true);
}
EigenDecomposition3 eigenSym3Signed(const QVRMatrix3& m) {
  return sort_eigenvectors(decompose_symmetric_matrix<3>(m.at), false);
}
