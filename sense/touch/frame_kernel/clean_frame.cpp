#include <algorithm>

#include "sense/touch/clean/frames.h"
#include "sense/touch/frame_kernel/frame_kernel.h"

// Cleans the frame with the neural network, unless all its values are faint. Weak frames are amplified for the network,
// which expects touches of the usual strength.
void clean_frame(const CleanGeometry& geometry, s16 (&nodes)[kCleanNodes]) {
  constexpr s16 kFaintest = 30;
  constexpr float kUsual = 500, kMostGain = 5, kUnit = 1024;
  const s16 largest = *std::ranges::max_element(nodes);
  if (largest < kFaintest) return;
  const float gain = largest > kUsual ? 1 : std::min(kUsual / largest, kMostGain);
  static FramePlane input, output;
  for (s32 i = 0; i < static_cast<s32>(kCleanNodes); ++i)
    input[kCleanRows - 1 - i / kCleanColumns][i % kCleanColumns] = gain * nodes[i] / kUnit;
  constexpr s32 kLargeGlass = 500;
  cyclid_kernel_0_entry(input, kFrameKernelWeights[geometry.row.value < kLargeGlass], output);
  for (s32 i = 0; i < static_cast<s32>(kCleanNodes); ++i) {
    const float value = output[kCleanRows - 1 - i / kCleanColumns][i % kCleanColumns] / gain * kUnit;
    nodes[i] = static_cast<s16>(std::clamp(value, -32768.0f, 32767.0f));
  }
}
