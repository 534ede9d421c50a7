// Memory of another processor that is mapped only while it is used.
#pragma once
#include <span>

#include "hub/framework/shared_region.h"

class PeerBuffer {
 public:
  PeerBuffer() = default;
  PeerBuffer(const PeerBuffer&) = delete;
  ~PeerBuffer() { release_memory(); }

  [[nodiscard]] bool map(u64 address, u32 size, u32 flags = 0);
  void release_memory();  // writes changes back from the cache and unmaps the memory

  // Returns an empty span until the memory is mapped.
  std::span<std::byte> bytes() const { return {region_.memory, region_.size}; }

 private:
  SharedRegion region_;
};
