// Trains the decision trees of the wake detector.
#pragma once
#include <vector>

#include "hub/sensors/wake/model.h"

struct WakeExample {
  MotionStatistics150::Features features;
  bool looks;
};
WakeModel learn(const std::vector<WakeExample>& examples);
