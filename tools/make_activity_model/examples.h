// Labelled movements, with the features that the image's code extracts from them.
#pragma once
#include <vector>

#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"

struct Example {
  ActivityCode code;
  ActivityFeatures features;
};
std::vector<Example> make_examples(u32 seed);
