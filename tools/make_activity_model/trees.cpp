#include "tools/make_activity_model/trees.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "tools/training/gain.h"

namespace {
using Node = BoostedTrees::Node;

// These parts of the model are fixed: the number of each tree's first node (and thus the size of each tree), the first
// splits, and the first leaf. The training determines the rest.
constexpr u8 kRoots[] = {0,   14,  29,  43,  57,  68,  81,  92,  100, 107, 119, 130, 139,
                         144, 150, 163, 169, 179, 185, 190, 197, 204, 211, 217, 222};
constexpr u32 kNodeCount = 231, kMaxTreeDepth = 7;
constexpr struct {
  u8 input;
  float threshold;
  u32 nodes_below;  // number of nodes in the branch for values up to the threshold
} kKnownSplits[] = {{7, 80.5f, 6}, {5, 2.45017f, 2}, {5, 1.54769f, 0}};
constexpr float kFirstLeafValue = -0.884479f;

constexpr double kLearningRate = 0.3;

struct Sample {
  CyclingInputs inputs;
  bool is_cycling;
  double sum = 0;  // sum of the previous trees' outputs
  LossDerivatives gain;
};
using Samples = std::vector<Sample*>;

LossDerivatives total(const Samples& samples) {
  LossDerivatives gain;
  for (const Sample* sample : samples) gain.add(sample->gain);
  return gain;
}

struct Split {
  u8 input;
  float threshold;
};

class Learner {
 public:
  explicit Learner(const std::vector<Example>& examples) {
    for (const Example& example : examples)
      samples_.push_back({cycling_inputs(example.features), example.code == kCycling});
    for (Sample& sample : samples_) all_.push_back(&sample);
  }

  Forest learn() {
    for (u32 tree = 0; tree < std::size(kRoots); ++tree) {
      for (Sample& sample : samples_) sample.gain = LossDerivatives::of_sample(sample.sum, sample.is_cycling);
      const u32 end = tree + 1 < std::size(kRoots) ? kRoots[tree + 1] : kNodeCount;
      forest_.roots.push_back(kRoots[tree]);
      grow_subtree(all_, end - kRoots[tree], 0);
    }
    return forest_;
  }

 private:
  // Grows a tree with the given number of nodes. Nodes are stored in this order: the root, the subtree for values up to
  // the root's threshold, the subtree for greater values.
  s16 grow_subtree(const Samples& samples, u32 nodes, u32 depth) {
    if (!nodes) return add_leaf(samples);
    const u32 at = static_cast<u32>(forest_.nodes.size());
    const bool is_known = at < std::size(kKnownSplits);
    const Split split =
        is_known ? Split{kKnownSplits[at].input, kKnownSplits[at].threshold} : best_split(samples, at);
    Samples below, above;
    for (Sample* sample : samples)
      (sample->inputs[split.input] > split.threshold ? above : below).push_back(sample);

    const u32 room = (1u << (kMaxTreeDepth - 1 - depth)) - 1, rest = nodes - 1;
    const double unsure = total(below).curvature, all = total(samples).curvature;
    u32 nodes_below = static_cast<u32>(std::lround(rest * (all > 0 ? unsure / all : 0.5)));
    nodes_below = is_known ? kKnownSplits[at].nodes_below
                           : std::clamp(nodes_below, rest - std::min(rest, room), std::min(rest, room));

    forest_.nodes.push_back({split.input, split.threshold, 0, 0});
    const s16 otherwise = grow_subtree(below, nodes_below, depth + 1);
    const s16 greater = grow_subtree(above, rest - nodes_below, depth + 1);
    forest_.nodes[at].otherwise = otherwise;
    forest_.nodes[at].above = greater;
    return static_cast<s16>(at);
  }

  s16 add_leaf(const Samples& samples) {
    const bool is_first = forest_.leaves.empty();
    const float value =
        is_first ? kFirstLeafValue : static_cast<float>(kLearningRate * total(samples).best_output());
    for (Sample* sample : samples) sample->sum += value;
    forest_.leaves.push_back(value);
    return static_cast<s16>(1 - static_cast<s32>(forest_.leaves.size()));
  }

  // Returns the split that separates the samples best, or an arbitrary split if none separates them.
  Split best_split(Samples samples, u32 node) const {
    Split best = median_split(static_cast<u8>(node % std::tuple_size_v<CyclingInputs>));
    double most = total(samples).score() + 1e-6;
    for (u8 input = 0; input < std::tuple_size_v<CyclingInputs>; ++input) {
      std::ranges::sort(samples, {}, [&](const Sample* sample) { return sample->inputs[input]; });
      LossDerivatives below, above = total(samples);
      for (std::size_t i = 0; i + 1 < samples.size(); ++i) {
        below.add(samples[i]->gain);
        above.add(samples[i]->gain, -1);
        const float here = samples[i]->inputs[input], next = samples[i + 1]->inputs[input];
        if (here == next || below.score() + above.score() <= most) continue;
        most = below.score() + above.score();
        best = {input, here + (next - here) / 2};
      }
    }
    return best;
  }
  Split median_split(u8 input) const {
    Samples samples = all_;
    std::ranges::nth_element(samples, samples.begin() + samples.size() / 2, {},
                             [&](const Sample* sample) { return sample->inputs[input]; });
    return {input, samples[samples.size() / 2]->inputs[input]};
  }

  std::vector<Sample> samples_;
  Samples all_;
  Forest forest_;
};
}  // namespace

Forest train_cycling_forest(const std::vector<Example>& examples) { return Learner(examples).learn(); }
