#include "tools/make_wake_model/trees.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "tools/training/gain.h"
#include "tools/training/parallel.h"

namespace {
using Tree = WakeModel::Tree;

// The first trees are fixed. The training determines the others.
constexpr Tree kFixedTrees[] = {
    {{{{39, 2971}, {120, -4272}, {25, 9461}, {39, 2069}, {25, 10454}, {136, -6777}, {25, 12402}}},
     {-558, -7924, -7624, -2721, 891, 5653, -2626, -7690}},
    {{{{39, 3149}, {32, 4789}, {116, -4076}, {25, 6513}, {25, 10454}, {126, -7069}, {25, 12402}}},
     {3432, -6939, -608, -6573, 1056, 5259, -2317, -6931}},
};
constexpr u32 kFirstFeature = 1, kLastFeature = 153;  // trees only use these features

double logit(double probability) { return std::log(probability / (1 - probability)); }

// The loss is zero far inside the wanted range, and grows steadily outside.
constexpr double kLossSteepness = 6;
LossDerivatives loss_derivatives(double sum, const WakeExample& example) {
  const auto [min, max] = example.wanted;
  LossDerivatives gain;
  if (min > 0)
    gain.add(LossDerivatives::of_sample(kLossSteepness * (sum - logit(min)), true), example.weight);
  if (max < 1)
    gain.add(LossDerivatives::of_sample(kLossSteepness * (sum - logit(max)), false), example.weight);
  return gain;
}

// The learner only considers some thresholds for each feature, which divide the examples into bins of similar sizes.
class Learner {
 public:
  explicit Learner(const std::vector<WakeExample>& examples)
      : examples_(examples), sums_(examples.size()), gains_(examples.size()) {
    for (u32 feature = kFirstFeature; feature <= kLastFeature; ++feature) choose_thresholds(feature);
  }

  WakeModel train_wake_model() {
    WakeModel model;
    for (u32 i = 0; i < model.trees.size(); ++i) {
      Tree& tree = model.trees[i];
      if (i < std::size(kFixedTrees)) {
        tree = kFixedTrees[i];
      } else {
        for (u32 e = 0; e < examples_.size(); ++e) gains_[e] = loss_derivatives(sums_[e], examples_[e]);
        std::vector<u32> all(examples_.size());
        std::iota(all.begin(), all.end(), 0);
        grow(tree, all, 0, 0, tree.leaves.size() / 2);
      }
      for (u32 e = 0; e < examples_.size(); ++e)
        sums_[e] += tree.evaluate(examples_[e].features) * WakeModel::kLeaf * WakeModel::kLearningRate;
    }
    return model;
  }

 private:
  static constexpr u32 kBinCount = 128;
  static constexpr double kLearningRate = 0.3;
  using Bins = std::array<LossDerivatives, kBinCount>;
  struct Split {
    Tree::Node node;
    double score;
  };

  void choose_thresholds(u32 feature) {
    std::vector<s16> values;
    for (const WakeExample& example : examples_) values.push_back(example.features[feature]);
    std::vector<s16> sorted = values;
    std::ranges::sort(sorted);
    std::vector<s16>& thresholds = thresholds_[feature];
    for (u32 i = 1; i < kBinCount; ++i) thresholds.push_back(sorted[i * sorted.size() / kBinCount]);
    thresholds.erase(std::ranges::unique(thresholds).begin(), thresholds.end());
    for (const s16 value : values)
      bins_[feature].push_back(
          static_cast<u8>(std::ranges::lower_bound(thresholds, value) - thresholds.begin()));
  }

  // Grows the branch that begins with this node and this leaf. `below` is half the number of the branch's leaves, or 0
  // if the branch consists only of the leaf.
  void grow(Tree& tree, const std::vector<u32>& examples, u32 node, u32 leaf, u32 below) {
    if (!below) {
      LossDerivatives gain;
      for (const u32 e : examples) gain.add(gains_[e]);
      const double output = kLearningRate * gain.best_output() / kLossSteepness;
      tree.leaves[leaf] = static_cast<s16>(
          std::clamp(std::round(output / WakeModel::kLearningRate / WakeModel::kLeaf), -32768.0, 32767.0));
      return;
    }
    const Tree::Node split = tree.nodes[node] = best_split(examples);
    std::vector<u32> left, right;
    for (const u32 e : examples)
      (examples_[e].features[split.feature] > split.threshold ? right : left).push_back(e);
    grow(tree, left, node + 1, leaf, below / 2);
    grow(tree, right, node + below, leaf + below, below / 2);
  }

  // Returns the split that separates the examples best. If none does, all examples continue with the left branch.
  Tree::Node best_split(const std::vector<u32>& examples) const {
    const auto splits = run_parallel(kLastFeature - kFirstFeature + 1, [&](u32 i) {
      return best_split(examples, static_cast<u8>(kFirstFeature + i));
    });
    return std::ranges::max_element(splits, {}, &Split::score)->node;
  }
  Split best_split(const std::vector<u32>& examples, u8 feature) const {
    Bins bins{};
    for (const u32 e : examples) bins[bins_[feature][e]].add(gains_[e]);
    LossDerivatives left, right;
    for (const LossDerivatives& bin : bins) right.add(bin);
    Split best{{kFirstFeature, 32767}, right.score() + 1e-6};
    for (u32 i = 0; i < thresholds_[feature].size(); ++i) {
      left.add(bins[i]);
      right.add(bins[i], -1);
      const double score = left.score() + right.score();
      if (score > best.score) best = {{feature, thresholds_[feature][i]}, score};
    }
    return best;
  }

  const std::vector<WakeExample>& examples_;
  std::vector<double> sums_;  // of the outputs of the previous trees
  std::vector<LossDerivatives> gains_;
  std::array<std::vector<s16>, kLastFeature + 1> thresholds_;
  std::array<std::vector<u8>, kLastFeature + 1> bins_;  // of the examples
};
}  // namespace

WakeModel train_wake_model(const std::vector<WakeExample>& examples) {
  return Learner(examples).train_wake_model();
}
