// Trains the decision trees of the wake detector.
#pragma once
#include <vector>

#include "hub/sensors/wake/model.h"
#include "tools/make_wake_model/examples.h"

struct WakeExample {
  AccelerationStatistics::Features features;
  ProbabilityRange wanted;
  float weight;
};
WakeModel train_wake_model(const std::vector<WakeExample>& examples);
