// A small neural network that removes noise from a frame, so that only the effects of fingers remain.
#pragma once
#include "sense/touch/clean/glass.h"

struct FrameKernelWeights {
  float first[9];              // weights of 3 x 3 nodes, row by row
  float scales[4], biases[4];  // one value for each of the four channels
  float second[4][9], mixing2[4][4], biases2[4];
  float third[4][9], mixing3[4][4], biases3[4];
  float fourth[8][9], mixing4[8], bias4;
};
// Indexed by the size of the glass. These weights are neutral, since no trained ones are available.
extern const FrameKernelWeights kFrameKernelWeights[2];

using FramePlane = float[kCleanRows][kCleanColumns];
void cyclid_kernel_0_entry(const FramePlane& input, const FrameKernelWeights& weights, FramePlane& output);
