// Simulates a host that stores the history of the subpixels' wear for the firmware. It adds the wear that the firmware
// has counted, and returns the gains that compensate for it, and statistics. Stored data contain a digest, so that the
// host only accepts a complete history.
#pragma once
#include <functional>

#include "display/burnin/processor/host_protocol.h"
#include "host/display/link.h"

namespace host {

class PanelHistoryStore {
 public:
  using BufferLookup = std::function<Buffer(u64 handle)>;
  PanelHistoryStore(DisplayLink& link, BufferLookup find);

  static std::vector<u32> seal(std::span<const u32> samples);

  // Wear of each subpixel: first all red ones, row by row, then green and blue. 32 means a second at the highest
  // brightness.
  std::vector<u32> samples;

 private:
  std::span<const u32> colour(u32 index) const;
  BicHostUpdateReply add(const Buffer& usage, std::array<u32, 3> offsets, bool is_wide);
  BicHostReply gains(const BicHostRequest& request) const;
  BimStatistics statistics() const;
  BicHostRegions regions() const;

  BufferLookup find_;
  u32 width_ = 0, height_ = 0;
};

}  // namespace host
