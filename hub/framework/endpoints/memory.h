// Shared memory that the hub provides for several links at once: each takes its part of one region.
#pragma once
#include "common/link/conversation.h"

class EndpointSharedMemoryAllocator {
 public:
  constexpr EndpointSharedMemoryAllocator() = default;
  // Page-aligned, of the image.
  constexpr explicit EndpointSharedMemoryAllocator(std::span<std::byte> region) : region_(region) {}

  // Memory that another processor has given for it, at its physical address. No parts may have been taken before.
  [[nodiscard]] bool use(u64 address, u64 size, u32 flags);
  u64 address() const { return address_; }
  u64 size() const { return region_.size(); }

  LinkMemory take(u64 size);  // address 0: there is no region; one that is too small stops the image

 private:
  u64 address_ = 0;  // physical
  std::span<std::byte> region_;
  u64 taken_ = 0;
};
