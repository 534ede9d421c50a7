// A small network that takes out of a frame what no finger has caused.
#pragma once
#include "sense/touch/clean/glass.h"

struct FrameKernelWeights {
  float first[9];              // of 3 x 3 nodes, row by row
  float scales[4], biases[4];  // of the channels that it becomes
  float second[4][9], mixing2[4][4], biases2[4];
  float third[4][9], mixing3[4][4], biases3[4];
  float fourth[8][9], mixing4[8], bias4;
};
// By the size of the glass. They are neutral: what a trained network would take out is not known here.
extern const FrameKernelWeights kFrameKernelWeights[2];

using FramePlane = float[kCleanRows][kCleanColumns];
void cyclid_kernel_0_entry(const FramePlane& input, const FrameKernelWeights& weights, FramePlane& output);
