#include <algorithm>
#include <array>

#include "kernel/assert.h"
#include "kernel/memory/mmu.h"
#include "kernel/memory/region.h"
#include "kernel/memory/vm.h"
#include "kernel/scheduler/lock.h"

namespace {
constinit _ksq_lock vm_lock;  // protects the regions
constinit std::array<Region, KSQ_VM_REGIONS> regions{};

constexpr bool is_static_region(u32 region) { return region == KSQ_VM_STATIC_5 || region == KSQ_VM_STATIC_6; }

Region& region_to_allocate_from(u32 id) {
  Region& region = regions[id];
  KSQ_CHECK(region.pages != 0, "region->size != 0");
  return region;
}

// Returns the number of pages that contain the range; 0 if the range wraps around.
u64 page_count(u64 address, u64 size) {
  return address + size < address ? 0 : KSQ_mmu_pages_for_size(address % kPageSize + size);
}

u64 virtual_address_in(const FreeRangeBlock& block, u64 physical) {
  return address_of(block.base) + physical - address_of(block.physical);
}

// Returns how many pages from `page` on are mapped to contiguous physical pages.
u64 mapped_page_count(VirtualPage page, VirtualPage end) {
  const u64 physical = KSQ_mmu_virt_to_phys(page);
  u64 count = 0;
  while (physical != kNotMapped && page + count < end &&
         KSQ_mmu_virt_to_phys(page + count) == physical + count * kPageSize)
    ++count;
  return count;
}
}  // namespace

u64 _ksq_vm_map_in_region(u32 id, u64 physical, u64 size, u32 attributes) {
  Region& region = region_to_allocate_from(id);
  const PhysicalPage page = physical_page(physical);
  const u64 count = page_count(physical, size);
  if (count == 0) return 0;
  const LockGuard lock(vm_lock);
  if (FreeRangeBlock* const shared = region.find_mapping(page, count, attributes)) {
    ++shared->users;
    shared->used_pages += count;
    return virtual_address_in(*shared, physical);
  }
  FreeRangeBlock* const block = region.allocate(count);
  if (!block) return 0;
  const bool has_tables = id != KSQ_VM_HOST_SHARED || _ksq_mmu_has_tables(page, block->base, count);
  if (!has_tables || KSQ_mmu_map(page, block->base, count, attributes) != KSQ_ST_OK) {
    ignore(region.release(block, block->base, count));
    return 0;
  }
  block->physical = page;
  block->attributes = attributes;
  return virtual_address_in(*block, physical);
}

u64 _ksq_vm_map_device_memory(u64 physical, u64 size) {
  const u32 region = regions[KSQ_VM_DEVICES].pages ? KSQ_VM_DEVICES : KSQ_VM_GENERAL;
  return _ksq_vm_map_in_region(region, physical, size, kDeviceMappingFlags);
}

u64 KSQ_vm_map_memory(u64 physical, u64 size) {
  return _ksq_vm_map_in_region(KSQ_VM_HOST_SHARED, physical, size, kDataMappingFlags);
}

u64 KSQ_vm_allocate_virtual_space(u32 id, u64 size) {
  Region& region = region_to_allocate_from(id);
  const LockGuard lock(vm_lock);
  const FreeRangeBlock* const block = region.allocate(page_count(0, size));
  return block ? address_of(block->base) : 0;
}

u32 _ksq_vm_unmap_memory(u64 address, u64 size) {
  const VirtualPage page = virtual_page(address);
  const u64 count = page_count(address, size);
  const auto region =
      std::ranges::find_if(regions, [&](const Region& one) { return one.contains(page, count); });
  if (region == regions.end()) return KSQ_ST_INVALID;
  if (is_static_region(region - regions.begin())) return KSQ_mmu_unmap(page, count);

  const LockGuard lock(vm_lock);
  FreeRangeBlock* const block = region->find(page, count);
  if (!block) return KSQ_ST_NOT_FOUND;
  if (block->is_free()) return KSQ_ST_NOT_READY;
  if (block->users > 1) {
    --block->users;
    block->used_pages -= count;
    return KSQ_VM_STILL_USED;
  }
  // If this releases all pages of the block that are still in use, unmaps the whole block. It may also contain pages of
  // a larger mapping that ended earlier: they stayed mapped, since the block was still in use.
  const bool is_unused = block->used_pages == count;
  const VirtualPage first = is_unused ? block->base : page;
  const u64 unmapped = is_unused ? block->pages : count;
  const KSQ_status status = region->release(block, first, unmapped);
  return status == KSQ_ST_OK ? KSQ_mmu_unmap(first, unmapped) : status;
}

void _ksq_vm_for_each_mapping(void (*visit)(void* context, u32 region, u64 address, u64 pages),
                              void* context) {
  for (u32 id = 0; id < KSQ_VM_REGIONS; ++id)
    for (const FreeRangeBlock* block = regions[id].first; block; block = block->next) {
      if (block->is_free() || is_static_region(id)) continue;
      for (VirtualPage page = block->base; page < block->end();) {
        const u64 count = mapped_page_count(page, block->end());
        if (count) visit(context, id, address_of(page), count);
        page = page + std::max<u64>(count, 1);
      }
    }
}

KSQ_status _ksq_vm_setup_region(u32 id, VirtualPage base, u64 pages, bool in_use) {
  if (id >= KSQ_VM_REGIONS || !_ksq_mmu_space_for_range(base, pages)) return KSQ_ST_INVALID;
  const LockGuard lock(vm_lock);
  for (const Region& other : regions)
    if (other.overlaps(base, pages)) return KSQ_ST_EXISTS;
  return regions[id].add(base, pages, in_use || is_static_region(id));
}
