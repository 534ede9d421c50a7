#include "display/memory/io_memory.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/page.h"

IoMemory& IoMemory::operator=(IoMemory&& other) noexcept {
  std::swap(bytes_, other.bytes_);
  std::swap(device_address_, other.device_address_);
  std::swap(mapping_, other.mapping_);
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

void IoMemory::clean_cache() const { KSQ_cache_clean(bytes_.data(), bytes_.size()); }
void IoMemory::invalidate_cache() const { KSQ_dcache_invalidate(bytes_.data(), bytes_.size()); }
void IoMemory::clean_and_invalidate_cache() const {
  KSQ_cache_clean_invalidate(bytes_.data(), bytes_.size());
}

void IoMemory::iomem_free() {
  if (descriptor_ && device_address_)
    call_host(driver_calls::unmap_for_device, descriptor_->handle(), mapping_, device_address_, 0);
  descriptor_ = nullptr;
  bytes_ = {};
  device_address_ = mapping_ = 0;
}

GXVStatus iomem_alloc(IoMemory& memory, u32 size, bool is_cached, bool is_device_accessible) {
  constexpr u32 kPage = 16384;
  memory.iomem_free();
  const u32 options = GXV::kReadWrite | (is_cached ? 0u : u32{KSQMemoryMap::kRemote});
  memory.descriptor_ = GXV::BufferDescriptor::withOptions(options, round_up(size, kPage), kPage);
  if (!memory.descriptor_ || memory.descriptor_->length() < size) {
    log_error("GXV %s failed to allocate memory descriptor\n", __func__);
    memory.iomem_free();
    return GXV_NO_MEMORY;
  }
  memory.bytes_ = memory.descriptor_->map(options).bytes().first(size);
  if (!is_device_accessible) return GXV_OK;
  const CallStatus code = call_host(driver_calls::map_for_device, memory.descriptor_->handle(), 0, 0, false,
                                    Out<u64>{&memory.mapping_}, Out<u64>{&memory.device_address_});
  const GXVStatus status = host_error_to_gxv_status(code.code);
  if (status != GXV_OK) {
    log_error("GXV %s tzim mapping failure\n", __func__);
    memory.device_address_ = 0;
    memory.iomem_free();
  }
  return status;
}

GXVStatus MemBlockAllocator::iomem_alloc(IoMemory& memory, u32 size) {
  constexpr u64 kAlignment = 128;
  const u64 start = round_up(used_, kAlignment);
  if (start + size > block_->length()) {
    log_error("GXV %s failed to allocate memory descriptor\n", __func__);
    return GXV_NO_MEMORY;
  }
  used_ = start + size;
  memory = IoMemory(block_->bytes().subspan(start, size), block_->address() + start);
  return GXV_OK;
}
