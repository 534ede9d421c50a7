#include "hub/sensors/wake/model.h"

#include <cmath>

namespace {
struct Tree {
  struct Node {
    u8 feature;
    s16 threshold;  // samples with larger values continue with the right branch
  };
  std::array<Node, 7> nodes;  // in preorder: each node, its left branch, its right branch
  std::array<s16, 8> leaves;  // results of the leaves, from left to right

  s16 evaluate(const MotionStatistics150::Features& features) const {
    u32 node = 0, leaf = 0;
    for (u32 below = 4; below; below /= 2) {  // number of leaves below each branch of the current node
      const bool is_right = features[nodes[node].feature] > nodes[node].threshold;
      leaf += is_right ? below : 0;
      node += is_right ? below : 1;
    }
    return leaves[leaf];
  }
};

constexpr u32 kTrees = 60;
constexpr Tree kTrained[] = {
    {{{{39, 2971}, {120, -4272}, {25, 9461}, {39, 2069}, {25, 10454}, {136, -6777}, {25, 12402}}},
     {-558, -7924, -7624, -2721, 891, 5653, -2626, -7690}},
    {{{{39, 3149}, {32, 4789}, {116, -4076}, {25, 6513}, {25, 10454}, {126, -7069}, {25, 12402}}},
     {3432, -6939, -608, -6573, 1056, 5259, -2317, -6931}},
};
}  // namespace

// Returns the probability that the watch is about to be used. The model was designed for more trees than were trained,
// so the trained trees are used repeatedly.
float wake_probability(const MotionStatistics150::Features& features) {
  constexpr double kLeaf = 1.0 / 4096, kLearningRate = 0.1;
  std::array<s16, std::size(kTrained)> leaves;
  for (u32 i = 0; i < leaves.size(); ++i) leaves[i] = kTrained[i].evaluate(features);
  float sum = -5.551119887686111e-16f;
  for (u32 tree = 0; tree < kTrees; ++tree)
    sum = static_cast<float>(sum + leaves[tree % leaves.size()] * kLeaf * kLearningRate);
  const float odds = std::exp(sum);
  return odds / (odds + 1);
}

bool WakePolicy::decide(float probability, u64 now) {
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
