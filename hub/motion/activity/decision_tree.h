// Classifies a single epoch without considering earlier ones.
#pragma once
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"

struct ActivityTreeResult {
  ActivityCode code;  // kExercise stands for any strong or rhythmic movement
  float confidence;
};
ActivityTreeResult evaluate_activity_tree(const decltype(ActivityFeatures::tree)& features);
