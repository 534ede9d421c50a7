// The trained model of the activities. tools/make_activity_model generates it.
#pragma once
#include "hub/motion/activity/boosted_trees.h"

struct TrainedActivityModel {
  static constexpr u32 kClassCount = 5, kFeatureCount = 6;

  float inverse_covariances[kClassCount][kFeatureCount][kFeatureCount];
  BoostedTrees cycling;
};
extern const TrainedActivityModel kTrainedActivityModel;
