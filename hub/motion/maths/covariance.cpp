#include "hub/motion/maths/covariance.h"

#include "hub/motion/core/log.h"

template <u32 n>
bool udFactorize(const float (&matrix)[n * n], QVRUDCovariance<n>& out) {
  const auto p = [&](u32 row, u32 column) { return matrix[row + n * column]; };
  for (u32 j = 1; j < n; ++j)
    for (u32 i = 0; i < j; ++i)
      if (std::fabs(p(i, j) - p(j, i)) > 1e-16f) return false;

  for (u32 j = n; j-- > 0;) {
    float d = p(j, j);
    for (u32 k = j + 1; k < n; ++k) d -= out.u(j, k) * out.u(j, k) * out.diagonal[k];
    out.diagonal[j] = d;
    if (d <= 0) {
      QVR_LOG("D(%zu) <= 0 non-positive definite matrix!", u64{j});
      return false;
    }
    for (u32 i = j; i-- > 0;) {
      float sum = p(i, j);
      for (u32 k = j + 1; k < n; ++k) sum -= out.u(i, k) * out.u(j, k) * out.diagonal[k];
      out.u(i, j) = sum / d;
    }
  }
  return true;
}

template <u32 n>
bool ud_solve(const QVRUDCovariance<n>& covariance, float (&b)[n]) {
  for (u32 i = 0; i < n; ++i) {
    if (covariance.diagonal[i] != 0) continue;
    QVR_LOG("D[%zu] == 0, semidefinite matrix!", u64{i});
    return false;
  }
  for (u32 i = n - 1; i-- > 0;)
    for (u32 k = i + 1; k < n; ++k) b[i] -= covariance.u(i, k) * b[k];
  for (u32 i = 0; i < n; ++i) b[i] /= covariance.diagonal[i];
  for (u32 i = 0; i < n; ++i)
    for (u32 k = i + 1; k < n; ++k) b[k] -= b[i] * covariance.u(i, k);
  return true;
}

// Uses Thornton's modified weighted Gram-Schmidt orthogonalisation.
template <u32 n>
bool udTimeUpdate(QVRUDCovariance<n>& covariance, const float (&transition)[n * n], const float (&noise)[n]) {
  float w[n][n], g[n][n]{};  // stored row by row, because rows are combined
  for (u32 row = 0; row < n; ++row) {
    g[row][row] = 1;
    for (u32 column = 0; column < n; ++column) {
      w[row][column] = transition[row + n * column];
      for (u32 k = 0; k < column; ++k) w[row][column] += transition[row + n * k] * covariance.u(k, column);
    }
  }

  float diagonal[n];
  for (u32 j = n; j-- > 0;) {
    const auto weigh = [&](u32 i) {
      float sum = 0;
      for (u32 k = 0; k < n; ++k)
        sum += w[i][k] * covariance.diagonal[k] * w[j][k] + g[i][k] * noise[k] * g[j][k];
      return sum;
    };
    diagonal[j] = weigh(j);
    if (diagonal[j] <= 0) {
      QVR_LOG("D[%zu] <= 0, matrix ! positive definite", u64{j});
      return false;
    }
    for (u32 i = 0; i < j; ++i) {
      const float u = covariance.u(i, j) = weigh(i) / diagonal[j];
      for (u32 k = 0; k < n; ++k) {
        w[i][k] -= u * w[j][k];
        g[i][k] -= u * g[j][k];
      }
    }
  }
  for (u32 j = 0; j < n; ++j) covariance.diagonal[j] = diagonal[j];
  return true;
}

namespace {
// The gain of Bierman's update for a single measurement. It still has to be multiplied by `scale`.
template <u32 n>
struct KalmanGain {
  bool is_valid;
  std::array<float, n> direction;
  float scale;
};
template <u32 n>
KalmanGain<n> update(QVRUDCovariance<n>& covariance, const std::array<float, n>& h, float variance) {
  std::array<float, n> f = h, v;
  for (u32 j = 0; j < n; ++j) {
    for (u32 k = 0; k < j; ++k) f[j] += covariance.u(k, j) * h[k];
    v[j] = covariance.diagonal[j] * f[j];
  }
  std::array<float, n> gain = v;
  float alpha = variance + f[0] * v[0];
  if (alpha <= 0) return {};
  float gamma = 1 / alpha;
  covariance.diagonal[0] = covariance.diagonal[0] * variance * gamma;
  for (u32 j = 1; j < n; ++j) {
    const float next = alpha + f[j] * v[j];
    if (next <= 0) return {};
    const float lambda = -f[j] * gamma;
    gamma = 1 / next;
    covariance.diagonal[j] = covariance.diagonal[j] * alpha * gamma;
    for (u32 k = 0; k < j; ++k) {
      const float u = covariance.u(k, j);
      covariance.u(k, j) = u + lambda * gain[k];
      gain[k] = gain[k] + u * v[j];
    }
    alpha = next;
  }
  return {true, gain, gamma};
}
}  // namespace

template <u32 n>
std::array<float, n> ud_update(QVRUDCovariance<n>& covariance, const UDMeasurement<n>* measurements,
                               u32 count) {
  std::array<float, n> correction{};
  for (u32 i = 0; i < count; ++i) {
    const KalmanGain<n> gain = update<n>(covariance, measurements[i].h, measurements[i].variance);
    if (!gain.is_valid) {
      QVR_LOG("%zu: alpha <= 0, matrix ! positive definite", u64{i});
      return {};
    }
    const float scale = measurements[i].innovation * gain.scale;
    for (u32 k = 0; k < n; ++k) correction[k] += scale * gain.direction[k];
  }
  return correction;
}

Vector3 udVectorUpdate(QVRUDCovariance<3>& covariance, const QVRMatrix3& h, Vector3 variance,
                       Vector3 innovation) {
  UDMeasurement<3> measurements[3];
  for (u32 i = 0; i < 3; ++i) measurements[i] = {{h(i, 0), h(i, 1), h(i, 2)}, variance[i], innovation[i]};
  const auto [x, y, z] = ud_update(covariance, measurements, 3);
  return {x, y, z};
}

#define INSTANTIATE(n)                                                                          \
  template bool udFactorize<n>(const float(&)[n * n], QVRUDCovariance<n>&);                     \
  template bool ud_solve<n>(const QVRUDCovariance<n>&, float(&)[n]);                            \
  template bool udTimeUpdate<n>(QVRUDCovariance<n>&, const float(&)[n * n], const float(&)[n]); \
  template std::array<float, n> ud_update<n>(QVRUDCovariance<n>&, const UDMeasurement<n>*, u32)
INSTANTIATE(3);
INSTANTIATE(4);
INSTANTIATE(5);
