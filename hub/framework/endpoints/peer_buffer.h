// Memory of another processor, while it is used here.
#pragma once
#include <span>

#include "hub/framework/shared_region.h"

class PeerBuffer {
 public:
  PeerBuffer() = default;
  PeerBuffer(const PeerBuffer&) = delete;
  ~PeerBuffer() { give_back(); }

  [[nodiscard]] bool map(u64 address, u32 size, u32 flags = 0);
  void give_back();  // with what was written

  std::span<std::byte> bytes() const { return {region_.memory, region_.size}; }  // none until it is mapped

 private:
  SharedRegion region_;
};
