// Gradient boosting: each tree corrects the errors of the previous ones.
#pragma once
#include <string>

#include "hub/motion/activity/boosted_trees.h"
#include "hub/motion/activity/cycling.h"
#include "tools/make_activity_model/examples.h"

struct Forest {
  std::vector<u8> roots;
  std::vector<BoostedTrees::Node> nodes;
  std::vector<float> leaves;

  BoostedTrees trees() const { return {roots, nodes, leaves}; }
};
Forest train_cycling_forest(const std::vector<Example>& examples);
