#include "gpu/memory/pages.h"

#include "gpu/protocol/init_data.h"
#include "kernel/crash.h"
#include "kernel/memory/mmu.h"

namespace {
constexpr u32 host_page_count(u64 size) { return static_cast<u32>(size / kGpuPageSize); }
}  // namespace

void map_pages(u64 address, u64 physical, u64 size, bool is_cacheable) {
  KSQ_status status = KSQ_ST_BAD_STATE;  // the result if the range overlaps the image's own addresses
  if (!is_firmware_address(address))
    status =
        KSQ_mmu_map(physical_page(physical), virtual_page(address), size / kPageSize, kUncachedMappingFlags);
  if (status != KSQ_ST_OK)
    KSQ_abort("Unable to map VA_%lX to PA_%llX num_pages:%u $:%u, status:0x%X", address,
              static_cast<unsigned long long>(physical), host_page_count(size), is_cacheable, status);
}

void unmap_pages(u64 address, u64 size) {
  const KSQ_status status = KSQ_mmu_unmap(virtual_page(address), size / kPageSize);
  if (status != KSQ_ST_OK)
    KSQ_abort("Unable to unmap VA_%lX num_pages:%u, status:0x%X", address, host_page_count(size), status);
}

bool is_firmware_address(u64 address) {
  const AddressSpace& space = _ksq_lower_space;
  return space.offset(virtual_page(address)) < space.pages;
}
