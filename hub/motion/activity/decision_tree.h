// The first impression of an epoch.
#pragma once
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/activity/features.h"

struct ActivityImpression {
  ActivityCode code;  // kExercise: something with a pattern of its own
  float confidence;
};
ActivityImpression decide_activity(const decltype(ActivityFeatures::tree)& features);
