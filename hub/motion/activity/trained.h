// The trained model of the activities. tools/make_activity_model generates it.
#pragma once
#include "hub/motion/activity/boosted_trees.h"

struct TrainedActivity {
  static constexpr u32 kClasses = 5, kFeatures = 6;

  float inverse_covariances[kClasses][kFeatures][kFeatures];
  BoostedTrees cycling;
};
extern const TrainedActivity kTrainedActivity;
