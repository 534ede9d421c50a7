// Plays a host that keeps the wear history of the panel's subpixels for the firmware: adds the usage that the firmware
// has counted, and returns gains and losses. Saved data carry a digest, so that only a complete history is accepted
// again.
#pragma once
#include <functional>

#include "display/burnin/processor/host_protocol.h"
#include "host/display/link.h"

namespace host {

class PanelHistory {
 public:
  using FindBuffer = std::function<Buffer(u64 handle)>;
  PanelHistory(DisplayLink& link, FindBuffer find);

  static std::vector<u32> seal(std::span<const u32> samples);

  // Colour by colour, row by row; 32 correspond to a second at the highest brightness.
  std::vector<u32> samples;

 private:
  std::span<const u32> colour(u32 index) const;
  BicHostUpdate add(const Buffer& usage, std::array<u32, 3> offsets, bool is_wide);
  BicHostReply gains(const BicHostRequest& request) const;
  BimStatistics statistics() const;
  BicHostRegions regions() const;

  FindBuffer find_;
  u32 width_ = 0, height_ = 0;
};

}  // namespace host
