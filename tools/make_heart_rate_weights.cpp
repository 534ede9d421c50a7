// make_heart_rate_weights > sense/network/heart_rate_weights.cpp
//
// Writes the weights of the heart-rate network. No training data exists yet, so the weights make all heart rates
// equally likely. To use a trained network, change the rule below, or read the trained weights instead.
#include <cstdio>
#include <vector>

#include "sense/network/heart_rate_graph.h"

using namespace heart_rate_network;

namespace {
constexpr char kRule[] =
    "// Untrained: all weights and biases are 0, and normalisation changes nothing (gamma 1, beta 0, mean 0, "
    "d 1).";

struct Values {
  std::vector<float> weights, parameters;
};

void append_values(Values& values, const Step& step) {
  const auto [weights, parameters] = needs_of(step);
  values.weights.insert(values.weights.end(), weights, 0.f);
  for (u32 i = 0; i < parameters; ++i)
    values.parameters.push_back(step.kind == Step::kNormalise && (i % 4 == 0 || i % 4 == 3) ? 1.f : 0.f);
}

void print(const char* name, const std::vector<float>& values) {
  std::printf("    .%s = {", name);
  u32 used = 0;
  for (std::size_t i = values.size(); i; --i) {  // zeros at the end are omitted
    if (values[i - 1] == 0) continue;
    used = static_cast<u32>(i);
    break;
  }
  for (u32 i = 0; i < used; ++i) {
    if (i > 0) std::printf(i % 32 ? ", " : ",\n        ");
    std::printf("%.9g", values[i]);
  }
  std::printf("},\n");
}
}  // namespace

int main() {
  Values values;
  for (const Step& step : kSteps) append_values(values, step);
  std::printf("// Made by tools/make_heart_rate_weights, not by hand.\n%s\n", kRule);
  std::printf("#include \"sense/network/heart_rate_weights.h\"\n\n// clang-format off\n");
  std::printf("constinit const HeartRateWeights kHeartRateWeights = {\n");
  print("weights", values.weights);
  print("parameters", values.parameters);
  std::printf("};\n");
}
