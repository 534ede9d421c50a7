// Simulates a lower translation space of 32 MB and an upper one of 4 GB, as in most images.
#include "kernel/native/mmu.h"

#include "kernel/memory/cache.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/vm.h"
#include "kernel/native/stopped.h"

std::map<VirtualPage, SimulatedPage> native_pages;
std::vector<NativeCacheOperation> native_cache_operations;
bool native_transient_memory_is_cached = true, native_has_tables = true;
AddressSpace _ksq_lower_space{.base = virtual_page(u64{0}), .pages = (32 << 20) / kPageSize};
AddressSpace _ksq_upper_space{.base = virtual_page(0xFFFF'FFFF'0000'0000),
                              .pages = (u64{4} << 30) / kPageSize};

AddressSpace* _ksq_mmu_space_for_range(VirtualPage page, u64 count) {
  for (AddressSpace* space : {&_ksq_lower_space, &_ksq_upper_space})
    if (space->base <= page && page + count <= space->base + space->pages) return space;
  return nullptr;
}

bool _ksq_mmu_has_tables(PhysicalPage, VirtualPage, u64) { return native_has_tables; }
KSQ_status KSQ_mmu_map(PhysicalPage physical, VirtualPage page, u64 count, u32 attributes) {
  if (!_ksq_mmu_space_for_range(page, count)) return KSQ_ST_BAD_STATE;
  for (u64 i = 0; i < count; ++i) native_pages[page + i] = {physical + i, attributes};
  return KSQ_ST_OK;
}

KSQ_status _ksq_mmu_map_descriptor(PhysicalPage physical, VirtualPage page, u64 count, Descriptor leaf) {
  return KSQ_mmu_map(physical, page, count, _ksq_mmu_descriptor_to_attrs(leaf));
}

KSQ_status KSQ_mmu_unmap(VirtualPage page, u64 count) {
  if (!_ksq_mmu_space_for_range(page, count)) return KSQ_ST_BAD_STATE;
  for (u64 i = 0; i < count; ++i) native_pages.erase(page + i);
  return KSQ_ST_OK;
}

KSQ_status _ksq_mmu_protect(VirtualPage page, u64 count, u32 attributes) {
  for (u64 i = 0; i < count; ++i) {
    if (!native_pages.contains(page + i)) throw Stopped("protects a page that was never mapped");
    native_pages[page + i].attributes = attributes;
  }
  return KSQ_ST_OK;
}

u64 KSQ_mmu_virt_to_phys(VirtualPage page) {
  const auto found = native_pages.find(page);
  return found == native_pages.end() || !found->second.attributes ? kNotMapped
                                                                  : address_of(found->second.physical);
}

u32 _ksq_mmu_get_attributes(VirtualPage page, u64* physical) {
  if (physical) *physical = KSQ_mmu_virt_to_phys(page);
  const auto found = native_pages.find(page);
  return found == native_pages.end() ? 0 : found->second.attributes;
}

void _ksq_mmu_set_mair_device_attr(bool write_back) { native_transient_memory_is_cached = write_back; }

namespace {
void record(NativeCacheOperation::Kind kind, const void* address, u64 size) {
  native_cache_operations.push_back({kind, reinterpret_cast<u64>(address), size});
}
}  // namespace

void KSQ_cache_clean(const void* address, u64 size) { record(NativeCacheOperation::clean, address, size); }
void KSQ_dcache_invalidate(const void* address, u64 size) {
  record(NativeCacheOperation::invalidate, address, size);
}
void KSQ_cache_clean_invalidate(const void* address, u64 size) {
  record(NativeCacheOperation::clean_invalidate, address, size);
}
void _ksq_icache_sync(const void* address, u64 size) {
  record(NativeCacheOperation::instruction_sync, address, size);
}
u32 _ksq_cache_largest_line_size() { return 64; }
u32 KSQ_cache_get_line_size() { return 64; }

void* _ksq_allocate_pages(u64 size) { return std::aligned_alloc(kPageSize, size); }

// The threads' stacks are memory of the test program and not in these page tables.
u64 _ksq_stack_guard_remap(u64 stack_base, u64) { return stack_base; }
void _ksq_stack_guard_release(u64, u64) {}
bool _ksq_vm_is_readable(u64) { return false; }
bool _ksq_vm_is_executable(u64) { return false; }
