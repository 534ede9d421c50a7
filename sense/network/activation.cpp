#include "sense/network/activation.h"

#include <algorithm>
#include <cmath>

float nn_sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

float nn_hard_sigmoid(float x) { return std::clamp(static_cast<float>(0.2 * x + 0.5), 0.f, 1.f); }

void nn_max_floor(const float* src, const float* floor, float* dst, u64 n) {
  const float lowest = *floor;
  for (u64 i = 0; i < n; ++i) dst[i] = src[i] >= lowest ? src[i] : lowest;
}

void nn_rectify(float* values, u64 n) {
  constexpr float kZero = 0;
  nn_max_floor(values, &kZero, values, n);
}

void nn_tanh(float* values, u64 n, float alpha, float beta) {
  for (u64 i = 0; i < n; ++i) values[i] = alpha * std::tanh(beta * values[i]);
}

void nn_activation_by_kind(const float* src, float* dst, u64 n, const nn_act& act) {
  const auto apply = [=](auto function) {
    for (u64 i = 0; i < n; ++i) dst[i] = function(src[i]);
  };
  const auto [kind, alpha, beta] = act;
  switch (kind) {
    case nn_act::scaled_tanh:
    case nn_act::scaled_tanh2: apply([=](float x) { return alpha * std::tanh(beta * x); }); break;
    case nn_act::rectifier: apply([](float x) { return x >= 0 ? x : 0; }); break;
    case nn_act::sigmoid: apply(nn_sigmoid); break;
    case nn_act::hard_sigmoid: apply(nn_hard_sigmoid); break;
    case nn_act::threshold: apply([=](float x) { return x < alpha ? beta : x; }); break;
    case nn_act::linear: apply([=](float x) { return alpha * x; }); break;
  }
}
