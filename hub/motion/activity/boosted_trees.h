// Boosted decision trees: the sum of the results of many small trees.
#pragma once
#include <cmath>
#include <span>

#include "common/types.h"

struct BoostedTrees {
  struct Node {
    u8 input;
    float threshold;
    s16 above, otherwise;  // index of the next node; values up to zero are the negated index of a leaf
  };
  std::span<const u8> roots;
  std::span<const Node> nodes;
  std::span<const float> leaves;

  double probability(std::span<const float> inputs) const {
    float sum = 0;
    for (const u8 root : roots) {
      s32 at = root;
      do {
        const Node& node = nodes[at];
        at = inputs[node.input] > node.threshold ? node.above : node.otherwise;
      } while (at > 0);
      sum += leaves[-at];
    }
    return 1 / (1 + std::exp(-static_cast<double>(sum)));
  }
};
