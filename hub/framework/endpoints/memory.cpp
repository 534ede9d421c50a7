#include "hub/framework/endpoints/memory.h"

#include "hub/framework/log.h"
#include "kernel/assert.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/vm.h"

bool EndpointSharedMemoryAllocator::set_peer_memory(u64 address, u64 size, u32 flags) {
  void* memory;
  KSQ_mc_cookie cookie;
  if (taken_ || KSQ_mc_register_remote(address, size, &memory, &cookie, flags) != KSQ_ST_OK) return false;
  KSQ_require(KSQ_mc_assume(cookie));
  address_ = address;
  region_ = {static_cast<std::byte*>(memory), size};
  return true;
}

LinkMemory EndpointSharedMemoryAllocator::allocate(u64 size) {
  if (region_.empty()) return {};
  if (size > region_.size() - taken_) HMX_assert_fail_str("buffer too small");
  if (!address_) address_ = KSQ_vm_virt_to_phys(region_.data());
  const u64 offset = taken_;
  taken_ += size;
  return {address_, region_, offset};
}
