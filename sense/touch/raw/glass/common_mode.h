// What lifts all nodes together, such as a charger's noise. A few channels that no finger reaches tell how much it is.
#pragma once
#include "common/saturating.h"
#include "sense/touch/raw/glass/frame.h"

class CommonMode {
 public:
  using Gains = std::span<const u16, kMostNodes>;
  struct Product {
    bool is_large, has_first_cover;
  };

  // Each channel lies at a node; `pattern` says how much each node is lifted.
  void reset(std::span<const u8, kChannels> nodes_of_channels, const NodeImage& pattern);
  // `histogram` has 6 counters.
  void remove(const NodeImage& channels, Gains gains, Product product, NodeImage& signal,
              NodeImage& reference, Saturating* histogram);

 private:
  std::array<u8, kChannels> nodes_ = {};
  ChannelValues weights_ = {};
  NodeImage pattern_ = {};
  float estimate_ = 0;
};
