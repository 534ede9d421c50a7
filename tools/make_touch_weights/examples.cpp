#include "tools/make_touch_weights/examples.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tools/make_touch_weights/frames.h"

namespace {
struct NodeLimits {
  s16 lowest[kCleanGlassNodeCount], highest[kCleanGlassNodeCount];
};

// Returns the value above which a peak becomes a contact. The firmware smooths the outermost nodes before it searches
// for peaks, so their values must be higher.
s32 peak_threshold(s32 row, s32 column) {
  constexpr s32 kOnEdge = 118, kInCorner = 168;
  const bool is_on_edge = row == 0 || row == kCleanGlassRowCount - 1,
             is_on_side = column == 0 || column == kCleanGlassColumnCount - 1;
  return is_on_edge && is_on_side ? kInCorner : is_on_edge || is_on_side ? kOnEdge : kMinPeak;
}

// Returns the highest value that a node without a finger should have. The firmware also searches the upper and the
// lower edge for a lone contact, which may have a lower peak.
s16 highest_value_without_contact(s32 row, s32 column) {
  constexpr s32 kReserve = 20, kReserveOnEdge = 5;
  return static_cast<s16>(row == 0 || row == kCleanGlassRowCount - 1
                              ? kMinEdgePeak - kReserveOnEdge
                              : peak_threshold(row, column) - kReserve);
}

NodeLimits limits_of(const s16 (&clean)[kCleanGlassNodeCount]) {
  constexpr s32 kFaintest = 50, kReserveOfContact = 60;
  constexpr double kEmpty = 0.7, kHighestSaddle = 1.2;
  constexpr Node kAround[] = {{-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}};
  const auto value_at = [&](Node node) {
    const bool is_inside = node.row >= 0 && node.row < kCleanGlassRowCount && node.column >= 0 &&
                           node.column < kCleanGlassColumnCount;
    return is_inside ? clean[node.row * kCleanGlassColumnCount + node.column] : 0;
  };
  NodeLimits limits;
  std::ranges::fill(limits.lowest, std::numeric_limits<s16>::min());
  std::ranges::fill(limits.highest, std::numeric_limits<s16>::max());
  for (s32 i = 0; i < static_cast<s32>(kCleanGlassNodeCount); ++i) {
    const Node node{i / kCleanGlassColumnCount, i % kCleanGlassColumnCount};
    const s32 value = clean[i], threshold = peak_threshold(node.row, node.column);
    s32 highest = value;
    u32 slopes = 0;  // how often the direction of the slope changes around the node
    bool was_higher = value_at(node + kAround[7]) > value;
    for (const Node step : kAround) {
      const s32 next = value_at(node + step);
      highest = std::max(highest, next);
      slopes += std::exchange(was_higher, next > value) != (next > value);
    }
    if (value == highest && value > threshold)
      limits.lowest[i] = static_cast<s16>(threshold + kReserveOfContact);
    else if (highest <= kEmpty * threshold)
      limits.highest[i] = highest_value_without_contact(node.row, node.column);
    else if (slopes > 2 &&
             value > kFaintest)  // a saddle; a higher one would merge the contacts on both sides
      limits.highest[i] = static_cast<s16>(kHighestSaddle * value);
  }
  return limits;
}
}  // namespace

std::vector<Example> make_examples(double pitch, u32 seed) {
  constexpr u32 kExamples = 200'000;
  FrameSource source(pitch, seed);
  std::vector<Example> examples;
  while (examples.size() < kExamples) {
    const FramePair pair = source.next();
    const float gain = frame_gain(pair.noisy);
    if (gain == 0) continue;
    const NodeLimits limits = limits_of(pair.clean);
    Example& example = examples.emplace_back();
    to_plane(pair.noisy, gain, example.noisy);
    to_plane(pair.clean, gain, example.clean);
    to_plane(limits.lowest, gain, example.lowest);
    to_plane(limits.highest, gain, example.highest);
    example.count = gain / kCountsPerNetworkUnit;
  }
  return examples;
}
