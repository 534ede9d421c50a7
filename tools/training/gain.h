// Gradient boosting for the logistic loss: each tree corrects the errors of the previous ones.
#pragma once
#include <cmath>

// Derivatives of the loss of some samples with respect to their sums, where a sum is the total of the trees' outputs.
struct LossDerivatives {
  static constexpr double kRegularisation = 1;  // makes the outputs of leaves with few samples smaller

  double gradient = 0, curvature = 0;

  static LossDerivatives of_sample(double sum, bool is_positive) {
    const double p = 1 / (1 + std::exp(-sum));
    return {is_positive - p, p * (1 - p)};
  }
  void add(const LossDerivatives& other, double sign = 1) {
    gradient += sign * other.gradient;
    curvature += sign * other.curvature;
  }
  double score() const { return gradient * gradient / (curvature + kRegularisation); }
  double best_output() const { return gradient / (curvature + kRegularisation); }
};
