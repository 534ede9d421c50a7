// Removes common-mode noise, such as a charger's, which raises the values of all nodes together. It is estimated from a
// few channels that fingers do not affect.
#pragma once
#include "common/saturating.h"
#include "sense/touch/raw/glass/frame.h"

class CommonModeFilter {
 public:
  using Gains = std::span<const u16, kMaxNodes>;
  struct GlassVariant {
    bool is_large, has_first_cover;
  };

  // `nodes_of_channels` contains the node of each channel, `pattern` how strongly the noise affects each node.
  void reset(std::span<const u8, kChannelCount> nodes_of_channels, const NodeImage& pattern);
  void set_pattern(const NodeImage& pattern);
  // `histogram` points to six counters of frames, one for each range of the noise's strength.
  void remove(const NodeImage& channels, Gains gains, GlassVariant product, NodeImage& signal,
              NodeImage& reference, SaturatingCounter* histogram);

 private:
  std::array<u8, kChannelCount> nodes_ = {};
  ChannelValues weights_ = {};
  NodeImage pattern_ = {};
  float estimate_ = 0;
};
