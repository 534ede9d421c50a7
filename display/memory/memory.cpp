#include "display/memory/memory.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/driver_calls.h"
#include "kernel/crash.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/vm.h"

KSQMemoryMap::KSQMemoryMap(u64 address, u64 length, u64 options) : address_(address), length_(length) {
  const bool is_read_only = (options & 3) == kReadOnly;
  if ((options & kRemote) == kRemote) {
    void* mapped;
    const u32 flags = KSQ_MC_ATTRIBUTES | (is_read_only ? KSQ_MC_READ_ONLY : 0u);
    if (const KSQ_status status = KSQ_mc_register_remote(address, length, &mapped, &cookie_, flags);
        status != KSQ_ST_OK)
      KSQ_abort("GXV: KSQMemoryMap: KSQ_mc_register_remote failed with 0x%x\n", status);
    data_ = static_cast<u8*>(mapped);
    cache_assume();
  } else if (options & kDevice) {
    const u32 attributes = is_read_only ? kReadOnlyDeviceMappingFlags : kDeviceMappingFlags;
    data_ = reinterpret_cast<u8*>(_ksq_vm_map_in_region(KSQ_VM_DEVICES, address, length, attributes));
    if (!data_) KSQ_abort("GXV: KSQMemoryMap: KSQ_vm_map_device failed and returned null VA\n");
  } else {
    data_ = reinterpret_cast<u8*>(KSQ_vm_map_memory(address, length));
    if (!data_) KSQ_abort("GXV: KSQMemoryMap: KSQ_vm_map_memory failed and returned null VA\n");
  }
}

Ref<KSQMemoryMap> KSQMemoryMap::map_host_memory(u64 address, u64 length) {
  void* mapped;
  KSQ_mc_cookie cookie;
  if (!length || KSQ_mc_register_remote(address, length, &mapped, &cookie, KSQ_MC_ATTRIBUTES) != KSQ_ST_OK)
    return nullptr;
  const auto map = make<KSQMemoryMap>(address, length, static_cast<u8*>(mapped), cookie);
  map->cache_assume();
  return map;
}

Ref<KSQMemoryMap> KSQMemoryMap::map_host_descriptor(u64 address, u64 length) {
  auto* const data = reinterpret_cast<u8*>(KSQ_vm_map_memory(address, length));
  return data ? make<KSQMemoryMap>(address, length, data, nullptr) : nullptr;
}

KSQMemoryMap::~KSQMemoryMap() {
  if (cookie_) {
    cache_release();
    if (const KSQ_status status = KSQ_mc_destroy(cookie_); status != KSQ_ST_OK)
      log_error("GXV: KSQMemoryMap: KSQ_mc_unregister failed with 0x%x\n", status);
    return;
  }
  KSQ_cache_clean_invalidate(data_, length_);
  if (const u32 status = _ksq_vm_unmap_memory(reinterpret_cast<u64>(data_), length_);
      status != KSQ_ST_OK && status != KSQ_VM_STILL_USED)
    log_error("GXV: KSQMemoryMap: KSQ_vm_unmap failed with 0x%x\n", status);
}

bool KSQMemoryMap::cache_assume() {
  if (!cookie_) {
    log_error("GXV: KSQMemoryMap: cache_assume() not supported\n");
    return false;
  }
  if (const KSQ_status status = KSQ_mc_assume(cookie_); status != KSQ_ST_OK)
    KSQ_abort("GXV: KSQMemoryMap: KSQ_mc_assume failed with 0x%x\n", status);
  return true;
}

bool KSQMemoryMap::cache_release() {
  if (!cookie_) {
    log_error("GXV: KSQMemoryMap: cache_release() not supported\n");
    return false;
  }
  if (const KSQ_status status = KSQ_mc_release(cookie_, true); status != KSQ_ST_OK)
    KSQ_abort("GXV: KSQMemoryMap: KSQ_mc_release failed with 0x%x\n", status);
  return true;
}

namespace GXV {
namespace {
// Returns whether the host has provided memory. The handle of an empty range is released immediately.
bool is_provided_by_host(const HostMemory& memory, const char* what) {
  if (memory.handle && memory.length) return true;
  log_error("%s: MemDescRelay::%s failed\n", "is_good", what);
  if (memory.handle) call_host(driver_calls::release_memory, memory.handle);
  return false;
}
}  // namespace

Ref<MemoryDescriptor> MemoryDescriptor::withAddressRange(u64 address, u64 length, u32 options) {
  if (!link_calls_allowed) return nullptr;
  const HostMemory memory =
      call_host(driver_calls::with_address_range, address, length, kReadWrite, options, 0);
  if (!is_provided_by_host(memory, "withAddressRange")) return nullptr;
  return make<MemoryDescriptor>(memory.address, memory.length, kReadWrite, memory.handle);
}

Ref<MemoryDescriptor> MemoryDescriptor::map_physical(u64 address, u64 length, u32 options) {
  if (options & kMapWithoutHostCall)
    return make<MemoryDescriptor>(address, length, options & ~kMapWithoutHostCall);
  const HostMemory memory = call_host(driver_calls::map_physical, address, length, options, 0);
  if (!memory.handle || !memory.length) KSQ_abort("%s: MemDescRelay::map_physical failed\n", __func__);
  return make<MemoryDescriptor>(memory.address, memory.length, options, memory.handle);
}

Ref<BufferDescriptor> BufferDescriptor::withOptions(u32 options, u64 capacity, u32 alignment) {
  if (!link_calls_allowed) return nullptr;
  const HostBuffer buffer = call_host(driver_calls::allocate_buffer, options, capacity, alignment, 0);
  if (!is_provided_by_host(buffer.memory, "allocate_buffer")) return nullptr;
  return make<BufferDescriptor>(buffer.memory.address, buffer.memory.length, options, buffer.memory.handle);
}

KSQMemoryMap& MemoryDescriptor::map(u32 options) {
  if (!map_) map_ = make<KSQMemoryMap>(address_, length_, options_ | options);
  return *map_;
}

GXVStatus MemoryDescriptor::prepare(u32 argument) const {
  if (!link_calls_allowed || !handle_) return GXV_OK;
  return host_error_to_gxv_status(call_host(driver_calls::prepare_memory, handle_, argument).code);
}
GXVStatus MemoryDescriptor::complete(u32 argument) const {
  if (!link_calls_allowed || !handle_) return GXV_OK;
  return host_error_to_gxv_status(call_host(driver_calls::complete_memory, handle_, argument).code);
}

MemoryDescriptor::~MemoryDescriptor() {
  map_ = nullptr;
  if (handle_) call_host(driver_calls::release_memory, handle_);
}

HostMemoryAccess::HostMemoryAccess(u64 address, u64 length)
    : descriptor_(MemoryDescriptor::withAddressRange(address, length)) {
  if (descriptor_ && (descriptor_->length() < length || descriptor_->prepare() != GXV_OK))
    descriptor_ = nullptr;
  if (descriptor_) map_ = KSQMemoryMap::map_host_descriptor(descriptor_->address(), length);
}

// Removing the map writes the data from the cache to memory, which must be done before the host is notified.
HostMemoryAccess::~HostMemoryAccess() {
  map_ = nullptr;
  if (descriptor_) static_cast<void>(descriptor_->complete());
}

}  // namespace GXV
