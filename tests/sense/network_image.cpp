// image: APPLICATION sense/network KERNEL release
// Runs the heart-rate network on the simulated core, with vector instructions that the tests on the PC lack.
#include "sense/network/dense.h"
#include "sense/network/heart_rate_network.h"
#include "tests/probe.h"
#include "tests/sense/network.h"

namespace {
constexpr u32 kInputs = 30, kOutputs = 11;

u32 count_wrong_sums() {
  static float inputs[kInputs], outputs[kOutputs];
  static half weights[kInputs * kOutputs];
  for (u32 i = 0; i < kInputs; ++i) inputs[i] = 0.7f * static_cast<float>(i) - 9;
  for (u32 i = 0; i < kInputs * kOutputs; ++i)
    weights[i] = static_cast<half>(0.013f * static_cast<float>(i * 7 % 61) - 0.4f);
  nn_blob input{}, output{};
  nn_blob_set(&input, 1, 1, kInputs, 1, 1, inputs);
  nn_blob_set(&output, 1, 1, kOutputs, 1, 1, outputs);
  nn_dense layer({.out_features = kOutputs, .in_features = kInputs, .has_bias = false});
  layer.weights_f16 = {weights, kInputs * kOutputs};
  u64 context = 0;
  layer.run(&context, {{&output}, 1}, {{&input}, 1});

  u32 wrong = 0;
  for (u32 row = 0; row < kOutputs; ++row) {
    float sum = 0;
    for (u32 i = 0; i < kInputs; ++i) sum += inputs[i] * static_cast<float>(weights[row * kInputs + i]);
    wrong += sum != outputs[row];
  }
  return wrong;
}
}  // namespace

int main() {
  report(kWrongSums, count_wrong_sums());
  alignas(64) static u8 memory[60000];
  if (nn_network_size() > sizeof memory) return 1;
  nn_network* const network = nn_instance_create(memory);
  report(kRunStarts);
  nn_layers_run(network);
  report(kRunEnd);
  float sum = 0;
  for (const float share : nn_blob_by_index(network, kHeartRateProbabilities)) sum += share;
  report(kSumOfShares, static_cast<u64>(1e6f * sum));
  for (;;) {
  }
}
