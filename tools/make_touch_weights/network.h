// Trains the network that removes noise from touch frames.
#pragma once
#include <vector>

#include "sense/touch/frame_kernel/frame_kernel.h"

// A frame as the network receives it, and as it should return it.
struct Example {
  FramePlane noisy, clean;
};

struct Training {
  FrameKernelWeights weights;
  double error;  // mean error in the last steps
};
// Searches for the weights with the smallest error. `seed` determines the random weights at the beginning.
Training train(const std::vector<Example>& examples, u32 seed);
