#include "hub/framework/dram/access.h"

#include <utility>

#include "hub/framework/devices.h"
#include "hub/framework/patches.h"
#include "kernel/image/link.h"
#include "kernel/memory/cache.h"
#include "kernel/memory/mmu.h"

extern "C" char __hmx_dram_code_start[], __hmx_dram_code_end[], __hmx_dram_data_start[],
    __hmx_dram_data_end[];

namespace {
constinit _ksq_lock mapping_lock;  // protects the reference counter and the mapping
u32 references = 0;
// Whether the last power change has switched this coprocessor on. The DRAM overlay stays mapped while the coprocessor
// is on. Only used by the power thread.
bool was_on = false;

struct MemoryRange {
  const char* start;
  const char* end;

  u64 size() const { return end - start; }
  u64 pages() const { return KSQ_mmu_pages_for_size(size()); }

  void map(u64 physical, u32 attributes) const {
    KSQ_CHECK(size() == 0 || (physical && physical % kPageSize == 0), "the host has placed the overlay");
    KSQ_require(KSQ_mmu_map(physical_page(physical), virtual_page(start), pages(), attributes));
  }
  void unmap() const { KSQ_require(KSQ_mmu_unmap(virtual_page(start), pages())); }
};
constexpr MemoryRange kCodeRange{__hmx_dram_code_start, __hmx_dram_code_end};
constexpr MemoryRange kDataRange{__hmx_dram_data_start, __hmx_dram_data_end};
}  // namespace

void DRAMAccess::acquire() {
  const LockGuard guard(mapping_lock);
  if (references++ == 0) setMapped(true);
}

void DRAMAccess::release() {
  const LockGuard guard(mapping_lock);
  if (references == 0) KSQ_abort("unbalanced refcount");
  if (--references == 0) setMapped(false);
}

// Maps or unmaps the overlay. The host writes the data before it is mapped and reads it after it has been unmapped, so
// the cache is invalidated first and cleaned at the end.
void DRAMAccess::setMapped(bool on) {
  if (on) {
    kCodeRange.map(hub_patch_dram_code.read(), kCodeMappingFlags);
    kDataRange.map(hub_patch_dram_data.read(), kDataMappingFlags);
    KSQ_dcache_invalidate(kDataRange.start, kDataRange.size());
  } else {
    KSQ_cache_clean(kDataRange.start, kDataRange.size());
    kCodeRange.unmap();
    kDataRange.unmap();
  }
}

void DRAMAccess::powerStateChanged(void*, const KSQ_power_change& change) {
  const bool is_on = change.to == KSQ_POWER_ON;
  if (std::exchange(was_on, is_on) == is_on) return;
  if (is_on)
    acquire();
  else
    release();
  dram_power_domain.set_watchdog_enabled(!is_on);
}
