// Memory of another processor that is mapped while it is used.
#pragma once
#include <span>

#include "hub/framework/shared_region.h"

class PeerBuffer {
 public:
  PeerBuffer() = default;
  PeerBuffer(const PeerBuffer&) = delete;
  ~PeerBuffer() { give_back(); }

  [[nodiscard]] bool map(u64 address, u32 size, u32 flags = 0);
  void give_back();  // unmaps it and writes changes back from the cache

  std::span<std::byte> bytes() const { return {region_.memory, region_.size}; }  // empty until it is mapped

 private:
  SharedRegion region_;
};
