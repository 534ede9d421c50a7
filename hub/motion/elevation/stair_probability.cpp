#include "hub/motion/elevation/stair_probability.h"

#include <cmath>

float stair_probability(const ClimbFeatures& climb) {
  const auto [steps, rise, a, v] = climb;
  const float n = static_cast<float>(steps), d = std::fabs(rise), sign = rise > 0 ? 1 : -1;
  const double reciprocals = -0.6455 / d - 0.5202 / a - 0.05499 / v - 0.01995 / rise;
  const float others = 2.747f - 0.6519f * d + 0.03639f * n - 0.02234f * n / d - 1.002f * d / n -
                       0.01702f * d * n + 0.14057f * a - 1.551f * v + 0.1576f * sign - 0.003216f * rise -
                       0.008482f * sign * n + 0.005775f * n / rise - 0.06937f * rise / n + 0.002f * rise * n;
  const float z = static_cast<float>(reciprocals + others);
  return static_cast<float>(1 / (1 + std::exp(static_cast<double>(-z))));
}
