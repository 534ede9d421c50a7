// Sums of products for the layers of the network, with as many sums as fit into the processor's registers.
//
// Weights are [output][input][tap]. Values and gradients are [row][channel].
#pragma once
#include "tools/make_heart_rate_weights/lanes.h"

struct WeightDimensions {
  u32 outputs, inputs, taps;
};

// Adds the weighted inputs of a row and of the rows before it to the row's outputs.
void add_weighted_inputs(const WeightDimensions&, const float* weights, const Lanes* inputs, u32 rows,
                         Lanes* outputs);

// Adds the gradients of the inputs, which depend on the gradients of a row's outputs and of the rows after it.
void add_input_gradients(const WeightDimensions&, const float* weights, const Lanes* output_gradients,
                         u32 rows, Lanes* input_gradients);

void add_weight_gradients(const WeightDimensions&, const Lanes* inputs, const Lanes* output_gradients,
                          u32 rows, float* weight_gradients);
