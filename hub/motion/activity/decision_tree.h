// Classifies a single epoch without considering earlier ones.
#pragma once
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"

struct ActivityImpression {
  ActivityCode code;  // kExercise stands for any strong or rhythmic movement
  float confidence;
};
ActivityImpression decide_activity(const decltype(ActivityFeatures::tree)& features);
