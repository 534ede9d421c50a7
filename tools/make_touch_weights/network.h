// Trains the network that removes noise from touch frames.
#pragma once
#include <vector>

#include "tools/make_touch_weights/examples.h"

// `seed` determines the random weights at the beginning, and thereby the result.
FrameKernelWeights train(const std::vector<Example>& examples, u32 seed);
