// Trains the network that removes noise from touch frames.
#pragma once
#include <vector>

#include "tools/make_touch_weights/examples.h"

struct TrainingSettings {
  u32 seed;                     // determines the random weights at the beginning, and thereby the result
  float importance_of_touched;  // of errors where a finger is, as a multiple of other errors
};
FrameDenoisingWeights train(const std::vector<Example>& examples, const TrainingSettings& settings);
