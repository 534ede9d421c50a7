#include "neural/framework/memory/host_memory.h"

#include <memory>

HostMemory::HostMemory(u64 address, u64 size, u32 user) : region_{{}, address, size, user} {
  if (!CMMU::WireShared(region_)) return;
  start_ = reinterpret_cast<const u8*>(address);
  size_ = size;
}
HostMemory::~HostMemory() {
  if (size_) CMMU::UnwireShared(region_);
}

void HostMemory::write(u64 offset, const void* from, u64 size) const {
  std::memcpy(const_cast<u8*>(start_) + offset, from, available_bytes(offset, size));
}

void HostMemory::clear() const {
  if (size_) std::memset(const_cast<u8*>(start_), 0, size_);
}

bool reserve_host_memory(u64 address, u64 size, u32 user) {
  auto region = std::make_unique<CMMULogger::Region>(Link<CMMULogger>{}, address, size, user, true);
  if (!CMMU::WireShared(*region)) return false;
  static_cast<void>(region.release());  // owned by the log until release_host_memory()
  return true;
}

void release_host_memory(u64 address) {
  const std::unique_ptr<CMMULogger::Region> region(CMMU::find_reserved(address));
  CMMU::UnwireShared(*region);
}
