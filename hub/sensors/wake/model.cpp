#include "hub/sensors/wake/model.h"

#include <cmath>

s16 WakeModel::Tree::evaluate(const AccelerationStatistics::Features& features) const {
  u32 node = 0, leaf = 0;
  for (u32 below = 4; below; below /= 2) {  // number of leaves below each branch of the current node
    const bool is_right = features[nodes[node].feature] > nodes[node].threshold;
    leaf += is_right ? below : 0;
    node += is_right ? below : 1;
  }
  return leaves[leaf];
}

float WakeModel::probability(const AccelerationStatistics::Features& features) const {
  float sum = -5.551119887686111e-16f;
  for (const Tree& tree : trees)
    sum = static_cast<float>(sum + tree.evaluate(features) * kLeaf * kLearningRate);
  const float odds = std::exp(sum);
  return odds / (odds + 1);
}

bool WakePolicy::decide_wake(float probability, u64 now) {
  if (state == kIdle) {
    if (probability <= upper) return false;
    became_active = now;
    state = kActive;
    return false;
  }
  if (probability > lower) return static_cast<float>(now - became_active) > delay;
  became_idle = now;
  state = kIdle;
  return false;
}
