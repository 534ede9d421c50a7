// Activation functions of layers.
#pragma once
#include "common/types.h"

struct nn_act {
  enum Kind : u32 {
    scaled_tanh = 0,
    rectifier = 1,
    sigmoid = 2,
    hard_sigmoid = 3,
    scaled_tanh2 = 4,
    threshold = 5,  // replaces values below `alpha` by `beta`
    linear = 6,
  };
  u32 kind;  // unknown kinds leave the destination unchanged
  float alpha, beta;
};

// In all of these functions, the source may be the destination.
void nn_activation_by_kind(const float* src, float* dst, u64 n, const nn_act& act);
void nn_max_floor(const float* src, const float* floor, float* dst, u64 n);  // NaN is replaced by the floor
void nn_tanh(float* values, u64 n, float alpha = 1, float beta = 1);
void nn_rectify(float* values, u64 n);

float nn_sigmoid(float x);
float nn_hard_sigmoid(float x);
