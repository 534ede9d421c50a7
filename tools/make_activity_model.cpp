// Usage: make_activity_model > hub/motion/activity/trained.cpp
//
// Trains the activity model on simulated wrists. The result is plausible, not accurate: replace the examples when
// recordings of people are available.
#include <cstdio>
#include <cstdlib>

#include "hub/motion/core/log.h"
#include "kernel/host/crashlog.h"
#include "tools/make_activity_model/gaussians.h"
#include "tools/make_activity_model/trees.h"

namespace {
constexpr u32 kSeed = 1;
constexpr char kRule[] =
    "// Rule: simulated wrists, seed 1. Covariances are those of the examples around the given means, scaled "
    "to the given\n"
    "// constants; the trees are boosted, with the given sizes and the first splits as they were.";

void print_gaussians(const std::vector<Example>& examples) {
  std::printf("constinit const TrainedActivity kTrainedActivity = {\n    .inverse_covariances = {\n");
  for (u32 c = 0; c < GaussianClasses::kClasses; ++c) {
    std::printf("        {");
    for (const auto& row : inverse_covariance(examples, c)) {
      std::printf("{");
      for (const double value : row) std::printf("%.7g, ", value);
      std::printf("},\n         ");
    }
    std::printf("},\n");
  }
  std::printf("    },\n    .cycling = {kRoots, kNodes, kLeaves},\n};\n");
}

void print_trees(const Forest& forest) {
  std::printf("constexpr u8 kRoots[] = {");
  for (const u8 root : forest.roots) std::printf("%u, ", root);
  std::printf("};\nconstexpr BoostedTrees::Node kNodes[] = {");
  for (u32 i = 0; i < forest.nodes.size(); ++i) {
    const auto& node = forest.nodes[i];
    std::printf("%s{%u, %.7g, %d, %d},", i % 4 ? " " : "\n    ", node.input, node.threshold, node.above,
                node.otherwise);
  }
  std::printf("\n};\nconstexpr float kLeaves[] = {");
  for (u32 i = 0; i < forest.leaves.size(); ++i)
    std::printf("%s%.7g,", i % 10 ? " " : "\n    ", forest.leaves[i]);
  std::printf("\n};\n\n");
}
}  // namespace

// The image's modules write a log and can stop the image. This program ignores the log and stops with an error message.
u32* QVR_log_reserve_level(u32, s32) {
  static u32 arguments[16];
  return arguments;
}
void QVR_log_commit(const char*) {}
void KSQ_abort(const char* format, ...) {
  std::fputs(format, stderr);
  std::exit(1);
}

int main() {
  const auto examples = make_examples(kSeed);
  std::printf("// Made by tools/make_activity_model, not by hand.\n%s\n", kRule);
  std::printf("#include \"hub/motion/activity/trained.h\"\n\n// clang-format off\n");
  print_trees(learn_cycling(examples));
  print_gaussians(examples);
}
