// Shared memory that the hub provides for several links. Each link gets a part of the same region.
#pragma once
#include "common/link/conversation.h"

class EndpointSharedMemoryAllocator {
 public:
  constexpr EndpointSharedMemoryAllocator() = default;
  // `region` is page-aligned memory of the image.
  constexpr explicit EndpointSharedMemoryAllocator(std::span<std::byte> region) : region_(region) {}

  // Uses memory that another processor has provided, instead of a region of the image. `address` is the memory's
  // physical address. Must be called before allocate().
  [[nodiscard]] bool set_peer_memory(u64 address, u64 size, u32 flags);
  u64 address() const { return address_; }
  u64 size() const { return region_.size(); }

  // Returns a part of the region, or address 0 if there is no region. Stops the image if the region is too small.
  LinkMemory allocate(u64 size);

 private:
  u64 address_ = 0;  // physical address of the region
  std::span<std::byte> region_;
  u64 taken_ = 0;
};
