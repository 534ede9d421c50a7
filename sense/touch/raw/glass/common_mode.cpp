#include "sense/touch/raw/glass/common_mode.h"

#include <algorithm>
#include <cmath>

namespace {
void count(float estimate, CommonModeFilter::GlassVariant product, SaturatingCounter* histogram) {
  const float scale = product.is_large ? 14.43f : 15.43f;
  const float divisor = (product.has_first_cover ? 2700.0f : 2000.0f) + (product.is_large ? 300.0f : 0.0f);
  const float level = estimate * scale / divisor;
  ++histogram[level < 0 ? 0 : static_cast<u32>(std::clamp(std::ceil(level), 1.0f, 5.0f))];
}
}  // namespace

void CommonModeFilter::reset(std::span<const u8, kChannelCount> nodes_of_channels, const NodeImage& pattern) {
  std::ranges::copy(nodes_of_channels, nodes_.begin());
  estimate_ = 0;
  set_pattern(pattern);
}

void CommonModeFilter::set_pattern(const NodeImage& pattern) {
  pattern_ = pattern;
  float squares = 0;
  for (const u8 node : nodes_) squares += pattern[node] * pattern[node];
  for (u32 i = 0; i < kChannelCount; ++i) weights_[i] = squares > 0 ? pattern[nodes_[i]] / squares : 0;
}

void CommonModeFilter::remove(const NodeImage& channels, Gains gains, GlassVariant product, NodeImage& signal,
                              NodeImage& reference, SaturatingCounter* histogram) {
  constexpr float kTouched = 134, kGainUnit = 1.0f / 4096, kShareOfSignal = 0.16666667f;
  float largest = 0, estimate = 0;
  for (u32 i = 0; i < kChannelCount; ++i) {
    const u8 node = nodes_[i];
    const float difference = reference[node] - channels[i];
    largest = std::max(largest, std::abs(difference) * gains[node] * kGainUnit);
    estimate += difference * weights_[i];
  }
  if (largest <= kTouched) {  // otherwise a finger is present, and the last estimate remains valid
    estimate_ = estimate;
    count(estimate, product, histogram);
  }
  for (u32 i = 0; i < kMaxNodes; ++i) {
    reference[i] -= estimate_ * pattern_[i];
    signal[i] -= estimate_ * kShareOfSignal * pattern_[i];
  }
}
