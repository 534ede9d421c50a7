// The history of a panel's subpixels at a host that keeps and uses it for the firmware: it adds what the firmware has counted,
// and tells gains and losses. What is saved is sealed, so that only this panel's own and whole history comes back.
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

  std::vector<u32> samples;  // colour after colour, row by row; 32 are a second at the highest brightness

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
